/**
 * What the pages call a surface and how they colour it. A surface is a text: "app:" and the name that the
 * operating system gives an application, or a web host without "www.". Start with `surfaceColor` and
 * `surfaceLabel`; for a block of the timeline there are `blockStyle` and `blockCategory`. Colours are CSS
 * colours, `planned` being the theme's accent.
 */

export * from './ColorDot.tsx';
export * from './categories.ts';
export * from './classify.ts';
export * from './labels.ts';
