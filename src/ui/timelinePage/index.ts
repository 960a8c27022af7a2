/**
 * The Timeline page, loaded on demand: the calendar of a day or a week with the panel of a day beside it. The
 * rules that make blocks of rows are in `timeline`.
 */
export * from './Calendar.tsx';
