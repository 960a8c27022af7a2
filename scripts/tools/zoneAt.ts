/** A time zone in which it is about this hour of the day now, for days that must not end while they are looked at. */
export function zoneAt(hour: number): string {
  const hoursEast = ((hour - new Date().getUTCHours() + 36) % 24) - 12;
  // The names of these zones have the opposite sign: "Etc/GMT-5" lies five hours east.
  return `Etc/GMT${hoursEast > 0 ? '-' : '+'}${Math.abs(hoursEast)}`;
}
