import styles from './sparkline.module.css';

/** A line through the values, from edge to edge, with room above the highest and under zero. */
export function sparklinePath(values: readonly number[], width = 116, height = 34): string {
  const top = Math.max(1, ...values);
  return values
    .map((value, index) => {
      const x = (index / Math.max(values.length - 1, 1)) * width;
      const y = height - 3 - (value / top) * (height - 8);
      return `${index ? 'L' : 'M'}${x.toFixed(1)} ${y.toFixed(1)}`;
    })
    .join(' ');
}

export type SparklineTone = 'cyan' | 'violet' | 'pink' | 'gold';

export const CommandSparkline = ({
  values,
  tone = 'cyan',
}: {
  values: readonly number[];
  tone?: SparklineTone;
}) => (
  <svg className={`${styles.line} ${styles[tone]}`} viewBox="0 0 116 34" aria-hidden="true">
    <path d={sparklinePath(values)} />
  </svg>
);
