import type { AppWindow, PageGuard, Platform, WindowOptions } from '../desktop/platform/platform.ts';

const guard: PageGuard = { navigate: () => 'allow', open: () => 'refuse' };

/** The app's window, with a page of the benchmark's choice. It embeds whatever that page wants, unless told otherwise. */
export const openBenchWindow = (
  platform: Platform,
  options: Pick<WindowOptions, 'url'> & Partial<WindowOptions>,
): Promise<AppWindow> =>
  platform.openWindow({
    title: 'Benchmark',
    width: 1500,
    height: 940,
    minWidth: 0,
    minHeight: 0,
    backgroundColor: '#000',
    fullscreen: false,
    guard,
    embed: () => ({ guard }),
    mayClose: () => true,
    ...options,
  });
