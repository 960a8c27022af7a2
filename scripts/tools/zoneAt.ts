/** A time zone in which it is about this hour of the day now, for days that must not end while they are looked at. */
export function zoneAt(hour: number): string {
  const hoursEast = ((hour - new Date().getUTCHours() + 36) % 24) - 12;
  // These zones count the other way round.
  return `Etc/GMT${hoursEast > 0 ? '-' : '+'}${Math.abs(hoursEast)}`;
}
