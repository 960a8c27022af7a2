import { drawnColor } from './classify.ts';

/** Marks what stands beside it with its category's colour. */
export const ColorDot = ({ color }: { color: string }) => (
  <span aria-hidden className="size-2 shrink-0 rounded-full" style={{ background: drawnColor(color) }} />
);
