import type { ReactNode } from 'react';
import styles from './section.module.css';

interface SectionProps {
  title: string;
  text: ReactNode;
  /** A small line above the title. */
  caption?: string;
  /** Stands at the head's right. */
  aside?: ReactNode;
  children: ReactNode;
}

/** One section of the settings. */
export function Section({ title, text, caption, aside, children }: SectionProps) {
  return (
    <div className={styles.section}>
      <header className={styles.head}>
        <div>
          {caption && <small>{caption}</small>}
          <h1>{title}</h1>
          <p>{text}</p>
        </div>
        {aside}
      </header>
      {children}
    </div>
  );
}

/** Rows of facts and settings under each other. */
export const Rows = ({ children }: { children: ReactNode }) => <div className={styles.rows}>{children}</div>;

interface RowProps {
  label: string;
  /** What the row says in a word or two. */
  value?: ReactNode;
  tone?: 'good' | 'warn';
  text: ReactNode;
  /** What can be done about it. */
  children?: ReactNode;
}

export function Row({ label, value, tone, text, children }: RowProps) {
  return (
    <div className={styles.row}>
      <h2>{label}</h2>
      <div>
        {value !== undefined && (
          <strong className={styles.value} data-tone={tone}>
            {value}
          </strong>
        )}
        <p>{text}</p>
      </div>
      {children && <div className={styles.control}>{children}</div>}
    </div>
  );
}
