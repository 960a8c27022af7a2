/** Local days, YYYY-MM-DD, both included. */
export interface DayRange {
  fromDate: string;
  toDate: string;
}
