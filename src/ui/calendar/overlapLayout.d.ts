declare module 'react-big-calendar/lib/utils/layout-algorithms/overlap' {
  import type { DayLayoutFunction } from 'react-big-calendar';

  type Layout = DayLayoutFunction<object>;
  const overlap: Layout | { default: Layout };
  export default overlap;
}
