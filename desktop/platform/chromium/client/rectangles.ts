export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export const isEmpty = ({ left, top, right, bottom }: Box) => right <= left || bottom <= top;

export function intersection(a: Box, b: Box): Box {
  return {
    left: Math.max(a.left, b.left),
    top: Math.max(a.top, b.top),
    right: Math.min(a.right, b.right),
    bottom: Math.min(a.bottom, b.bottom),
  };
}

/** What is left of a box without some others, in boxes that don't overlap. */
export function subtract(box: Box, others: readonly Box[]): Box[] {
  let rest = isEmpty(box) ? [] : [box];
  for (const other of others) {
    rest = rest.flatMap((piece) => {
      const cut = intersection(piece, other);
      if (isEmpty(cut)) return [piece];
      return [
        { ...piece, bottom: cut.top },
        { ...piece, top: cut.bottom },
        { ...piece, top: cut.top, bottom: cut.bottom, right: cut.left },
        { ...piece, top: cut.top, bottom: cut.bottom, left: cut.right },
      ].filter((part) => !isEmpty(part));
    });
  }
  return rest;
}

/** The smallest whole-pixel box around a box; neighbouring boxes then share their edges exactly. */
export const outward = ({ left, top, right, bottom }: Box): Box => ({
  left: Math.floor(left),
  top: Math.floor(top),
  right: Math.ceil(right),
  bottom: Math.ceil(bottom),
});

export const rounded = ({ left, top, right, bottom }: Box): Box => ({
  left: Math.round(left),
  top: Math.round(top),
  right: Math.round(right),
  bottom: Math.round(bottom),
});
