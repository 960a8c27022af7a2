import type { Bounds } from '../../platform/platform.ts';

/** Width for which the pages are designed. */
export const MIN_UI_WIDTH = 1440;
export const MIN_UI_HEIGHT = 900;

const SHARE_OF_WIDTH = 0.59;
const HEIGHT_PER_WIDTH = 10 / 16;

export interface MainWindowSize {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  maximize: boolean;
}

/** The main window's size on a screen with this work area: the design's size, or the whole of a small screen. */
export function mainWindowSize(workArea: Pick<Bounds, 'width' | 'height'>): MainWindowSize {
  const preferredWidth = Math.round(workArea.width * SHARE_OF_WIDTH);
  const width = Math.max(preferredWidth, MIN_UI_WIDTH);
  const height = Math.max(Math.round(preferredWidth * HEIGHT_PER_WIDTH), MIN_UI_HEIGHT);
  const maximize = width >= workArea.width || height >= workArea.height;
  return {
    width: maximize ? workArea.width : width,
    height: maximize ? workArea.height : height,
    minWidth: Math.min(MIN_UI_WIDTH, workArea.width),
    minHeight: Math.min(MIN_UI_HEIGHT, workArea.height),
    maximize,
  };
}
