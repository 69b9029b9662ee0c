/*
 * Keeps one Fansly page alive in a custom element and passes on what happens in it, or shows a
 * notice where no page can be embedded. The presence of a preload path decides between the two.
 * Once mounted, the host registers the element with its owner and then turns the page's events
 * into snapshots, addresses and a crash flag. Hiding the page changes nothing but its class, so
 * the element and its listeners stay until the host unmounts.
 */
import { Button } from '@mantine/core';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { EmbeddedPageElement, EmbeddedPageEvent } from '../../../shared/embedded-page.ts';
import { HOST_CHANNEL, SNAPSHOT_REQUEST, type HostMessage } from '../../../shared/fansly/host-messages.ts';
import { useTexts } from '../../shell/texts/texts.tsx';
import { useAppWindow } from '../../shell/window-context.tsx';
import { FanslyRailLogo } from './fansly-mark.tsx';
import { StageMessage } from './stage-message.tsx';
import styles from './webview-host.module.css';

/**
 * Teaches the type checker the tag's name and attributes. It defines no element at run time.
 */
declare module 'react' {
  // eslint-disable-next-line @typescript-eslint/no-namespace
  namespace JSX {
    interface IntrinsicElements {
      'dovra-page': React.HTMLAttributes<EmbeddedPageElement> & {
        ref?: React.Ref<EmbeddedPageElement>;
        src: string;
        partition: string;
      };
    }
  }
}

export interface FanslyWebviewHostProps {
  /** Whether it shows. A page that doesn't runs on. */
  active: boolean;
  /** Both are read once: a later change never reloads the page. */
  src: string;
  partition: string;
  /** Hears of the page's element, and of its end by null. */
  registerRef: (element: EmbeddedPageElement | null) => void;
  /**
   * Partial, since the page's payload is passed on without a check of its fields.
   */
  onSnapshot: (message: Partial<HostMessage>) => void;
  onNavigate: (address: string) => void;
}

/** One creator's Fansly page. In a plain browser it says where to find that. */
export function FanslyWebviewHost(props: FanslyWebviewHostProps) {
  const { environment } = useAppWindow();
  if (environment.bridge.webviewPreloadPath) return <EmbeddedHost {...props} />;
  // Gives false while inactive, which React renders as nothing, so hidden hosts don't stack up
  // notices.
  return props.active && <DesktopRequired />;
}

function EmbeddedHost({ active, src, partition, ...listeners }: FanslyWebviewHostProps) {
  const { clock } = useAppWindow().environment;
  const { say, t } = useTexts();
  const element = useRef<EmbeddedPageElement>(null);
  const [crashed, setCrashed] = useState(false);
  // The effect below runs once and would otherwise keep the callbacks of the first render. Effect
  // events call the latest ones without making the effect run again.
  const register = useEffectEvent(listeners.registerRef);
  const hear = useEffectEvent(listeners.onSnapshot);
  // The element may have no address yet, and the one it was given stands in then.
  const navigated = useEffectEvent(() => listeners.onNavigate(element.current?.url || src));
  // Reports a snapshot of its own at once, so the owner knows the address before the page has
  // answered. The page is then asked for a real one.
  const ready = useEffectEvent(() => {
    const page = element.current;
    hear({
      type: 'snapshot',
      payload: { title: 'Fansly', url: page?.url || src } as HostMessage['payload'],
      sentAt: clock.now(),
    });
    // Asks twice, 350 and 1200 milliseconds after the page is ready.
    for (const wait of [350, 1200]) clock.after(wait, () => page?.send(SNAPSHOT_REQUEST, {}));
  });

  useEffect(() => {
    const page = element.current;
    if (!page) return;
    // One signal ends all four listeners, so a new one added through "on" needs no cleanup of its
    // own.
    const listening = new AbortController();
    const on = (name: string, listener: (event: Event) => void) =>
      page.addEventListener(name, listener, { signal: listening.signal });
    register(page);
    on('page-message', (event) => {
      const { channel, payload } = (event as EmbeddedPageEvent<'page-message'>).detail;
      // The type of null is "object" too, hence the last test. Messages on other channels are
      // dropped.
      if (channel === HOST_CHANNEL && typeof payload === 'object' && payload) hear(payload);
    });
    on('page-navigate', () => navigated());
    // The crash notice goes away here and not on the click, so it stays until the page is really
    // back.
    on('page-ready', () => {
      setCrashed(false);
      ready();
    });
    on('page-crashed', () => setCrashed(true));
    // Listening ends first, so no event of this element can reach the owner after it has heard
    // null.
    return () => {
      listening.abort();
      register(null);
    };
  }, []);

  // The element stays rendered beneath the crash notice, because the button loads the address
  // again in that same element.
  return (
    <>
      <dovra-page
        ref={element}
        className={active ? `${styles.page} active` : styles.page}
        src={src}
        partition={partition}
      />
      {active && crashed && (
        <StageMessage>
          <p>{say('This Fansly page has stopped.', 'Den här Fansly-sidan har stannat.')}</p>
          <Button variant="default" onClick={() => element.current?.load(element.current.url || src)}>
            {t('reload')}
          </Button>
        </StageMessage>
      )}
    </>
  );
}

function DesktopRequired() {
  const { say } = useTexts();
  return (
    <StageMessage>
      <FanslyRailLogo />
      <h2>{say('Desktop WebView required', 'Desktop WebView krävs')}</h2>
      <p>
        {say(
          'Fansly sessions open only inside the Dovra desktop app. This browser preview shows the CRM layout, but it neither reuses nor fakes a Fansly login.',
          'Fansly-sessioner öppnas bara i Dovras skrivbordsapp. Den här förhandsvisningen visar CRM-layouten men varken återanvänder eller låtsas en Fansly-inloggning.',
        )}
      </p>
    </StageMessage>
  );
}
