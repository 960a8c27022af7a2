import { drawnColor } from './classify.ts';

/** Marks its neighbour with the colour of a category. */
export const ColorDot = ({ color }: { color: string }) => (
  <span aria-hidden className="size-2 shrink-0 rounded-full" style={{ background: drawnColor(color) }} />
);
