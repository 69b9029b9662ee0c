import { AppSurroundings } from '../app-root.tsx';
import styles from './preview-root.module.css';
import type { Preview } from './preview-window.ts';

/** Shows one screen with example data: `/?marketingPreview&screen=…&lang=sv&theme=light&creator=2`. */
export const PreviewRoot = ({ preview: { app, Screen } }: { preview: Preview }) => (
  <AppSurroundings app={app}>
    <main className={styles.canvas}>
      <Screen />
    </main>
  </AppSurroundings>
);
