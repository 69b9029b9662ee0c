import { useVirtualizer } from '@tanstack/react-virtual';
import { useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import styles from './virtual-grid.module.css';

interface VirtualGridProps<Item> {
  items: readonly Item[];
  keyOf: (item: Item) => string | number;
  /** Tells a screen reader what it lists. */
  label: string;
  rowHeight: number;
  /** As many columns as fit at this width; without it, a list of one. */
  minColumnWidth?: number;
  className?: string;
  /** Which item the user works with, -1 for none. It comes into sight, and the Tab key leads to it. */
  chosen?: number;
  /** Draws one item around a single button, which takes the `tabIndex`. */
  children: (item: Item, tabIndex: 0 | -1) => ReactNode;
}

/**
 * A list or grid of any length, of which only what is in sight is drawn. It is one stop for the Tab key; the arrow keys,
 * Home and End move within it.
 */
export function VirtualGrid<Item>(props: VirtualGridProps<Item>) {
  const { items, keyOf, label, rowHeight, minColumnWidth, className = '', chosen = -1, children } = props;
  const frame = useRef<HTMLDivElement>(null);
  const columns = useColumns(frame, minColumnWidth);
  const [current, setCurrent] = useState(0);
  const focusPending = useRef(false);
  const stop = Math.min(current, items.length - 1);

  // eslint-disable-next-line react-hooks/incompatible-library -- it only breaks what a compiler memoizes, and none does
  const { getVirtualItems, getTotalSize, scrollToIndex, scrollRect } = useVirtualizer({
    count: Math.ceil(items.length / columns),
    getScrollElement: () => frame.current,
    estimateSize: () => rowHeight,
    overscan: 3,
  });
  const rows = getVirtualItems();
  const inSight = rows.some(({ index }) => index === Math.floor(stop / columns));
  // Scrolled away from the focus, the grid is entered where it is looked at.
  const entry = inSight ? stop : (rows[0]?.index ?? 0) * columns;

  const chosenRow = Math.floor(chosen / columns);
  const height = scrollRect?.height;
  useLayoutEffect(() => {
    if (chosen < 0) return;
    setCurrent(chosen);
    scrollToIndex(chosenRow);
  }, [chosen, chosenRow, height, scrollToIndex]);

  useLayoutEffect(() => {
    if (!focusPending.current) return;
    const button = frame.current?.querySelector<HTMLElement>(`[data-index="${stop}"] button`);
    if (!button) return;
    focusPending.current = false;
    button.focus({ preventScroll: true });
  });

  function move(event: KeyboardEvent) {
    const steps: Record<string, number> = {
      ArrowDown: columns,
      ArrowUp: -columns,
      ArrowRight: minColumnWidth ? 1 : 0,
      ArrowLeft: minColumnWidth ? -1 : 0,
      Home: -Infinity,
      End: Infinity,
    };
    const step = steps[event.key];
    if (!step) return;
    event.preventDefault();
    const next = Math.max(0, Math.min(items.length - 1, stop + step));
    focusPending.current = true;
    setCurrent(next);
    scrollToIndex(Math.floor(next / columns));
  }

  return (
    <div ref={frame} className={`${styles.frame} ${className}`} onKeyDown={move}>
      <ul aria-label={label} style={{ height: getTotalSize() }}>
        {rows.flatMap(({ index: row, start }) =>
          items.slice(row * columns, (row + 1) * columns).map((item, column) => {
            const index = row * columns + column;
            return (
              <li
                key={keyOf(item)}
                data-index={index}
                aria-setsize={items.length}
                aria-posinset={index + 1}
                style={{
                  height: rowHeight,
                  width: `${100 / columns}%`,
                  left: `${(100 / columns) * column}%`,
                  transform: `translateY(${start}px)`,
                }}
                onFocus={() => setCurrent(index)}
              >
                {children(item, index === entry ? 0 : -1)}
              </li>
            );
          }),
        )}
      </ul>
    </div>
  );
}

function useColumns(frame: React.RefObject<HTMLElement | null>, minWidth: number | undefined) {
  const [columns, setColumns] = useState(1);
  useLayoutEffect(() => {
    const element = frame.current;
    if (!minWidth || !element) return;
    const measure = () => setColumns(Math.max(1, Math.floor(element.clientWidth / minWidth)));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [frame, minWidth]);
  return columns;
}
