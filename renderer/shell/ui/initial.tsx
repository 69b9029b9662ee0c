import styles from './initial.module.css';

/** A person's first letter, where other tools would show a picture. */
export function Initial({ text, size = 30 }: { text: string; size?: number }) {
  const first = [...text.trim()][0] ?? '?';
  return (
    <span className={styles.initial} style={{ width: size, height: size }} aria-hidden="true">
      {first.toUpperCase()}
    </span>
  );
}
