import { useState } from 'react';
import { Initial } from './initial.tsx';
import styles from './portrait.module.css';

/** A creator's or fan's picture; the first letter where there is none or it doesn't load. The name stands beside it. */
export function Portrait({ url, name, size = 30 }: { url?: string | null; name: string; size?: number }) {
  const [failed, setFailed] = useState('');
  if (!url || failed === url) return <Initial text={name} size={size} />;
  return (
    <img
      className={styles.portrait}
      src={url}
      alt=""
      width={size}
      height={size}
      referrerPolicy="no-referrer"
      draggable={false}
      onError={() => setFailed(url)}
    />
  );
}
