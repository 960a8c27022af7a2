/** An event's place in its day's column, in percent. */
export interface Box {
  top: number;
  height: number;
  width: number;
  xOffset: number;
}

export interface Room {
  /** The height of one line of text. */
  line: number;
  /** How far an event may be drawn from its time. */
  shift: number;
  /** Below this an event is not drawn: the present moment, or the day's end. */
  limitOf(box: Box): number;
}

/** Events that follow each other may overlap by a rounding error. */
const TOUCH_PERCENT = 0.01;

/**
 * Gives short events the height of a line, which what follows them makes room for by beginning a little late. Where
 * many are short, or the present moment is near, they stay at their time and get what height there is. The boxes come
 * sorted by their top.
 */
export function makeRoomForLines(boxes: readonly Box[], { line, shift, limitOf }: Room): void {
  const placed = boxes.map((box) => {
    const [start, end, limit] = [box.top, box.top + box.height, limitOf(box)];
    const top = Math.min(start, Math.max(0, start - shift, limit - line));
    return { box, start, end, limit, top, latestTop: Math.min(start + shift, Math.max(start, limit - line)) };
  });
  placed.forEach(({ box, end, limit, top }, index) => {
    let bottom = Math.max(end, Math.min(top + line, limit));
    for (let next = index + 1; next < placed.length && placed[next].start - shift < bottom; next++) {
      const later = placed[next];
      if (later.start < end - TOUCH_PERCENT || areBeside(box, later.box)) continue;
      later.top = Math.min(later.latestTop, Math.max(later.top, top + line));
      bottom = Math.min(bottom, later.top);
    }
    box.top = top;
    box.height = Math.max(0, bottom - top);
  });
}

const areBeside = (a: Box, b: Box) => a.xOffset >= b.xOffset + b.width || b.xOffset >= a.xOffset + a.width;
