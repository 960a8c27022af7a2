/** Counted at noon UTC, so that no clock change skips or repeats a day. */
export function shiftDateKey(key: string, days: number): string {
  const noon = new Date(`${key}T12:00:00Z`);
  noon.setUTCDate(noon.getUTCDate() + days);
  return noon.toISOString().slice(0, 10);
}
