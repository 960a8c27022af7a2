/** So many days of history the pages and the statistics cache hold. Earlier ones are read when somebody looks at them. */
export const HELD_DAYS = 90;
