/** Distances are CSS pixels of the page's viewport. */
export const viewportOf = (node: Node): { width: number; height: number } => {
  const window = (node.ownerDocument ?? (node as Document)).defaultView;
  return { width: window?.innerWidth ?? 0, height: window?.innerHeight ?? 0 };
};

/** The gap between two boxes, 0 when they overlap. */
export function rectDistance(a: DOMRect, b: DOMRect): number {
  const across = Math.max(0, a.left - b.right, b.left - a.right);
  const down = Math.max(0, a.top - b.bottom, b.top - a.bottom);
  return Math.hypot(across, down);
}
