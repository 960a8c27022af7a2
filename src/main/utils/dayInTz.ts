const formatters = new Map<string, Intl.DateTimeFormat>();

/** The key (YYYY-MM-DD) of the day that a wall clock in the zone shows; without a zone, in the host's. */
export function formatDayInTz(date: Date, tz?: string | null): string {
  if (!tz) {
    if (Number.isNaN(date.getTime())) throw new RangeError('Invalid time value');
    return dayKey(date.getFullYear(), date.getMonth() + 1, date.getDate());
  }
  const fields = { year: 0, month: 0, day: 0 };
  for (const { type, value } of formatterOf(tz).formatToParts(date)) {
    if (type in fields) fields[type as keyof typeof fields] = Number(value);
  }
  return dayKey(fields.year, fields.month, fields.day);
}

/** The person's zone: the one in the settings, else the host's. */
export function resolveTimezone(settings?: { timezone?: unknown } | null): string {
  const stored = settings?.timezone;
  if (typeof stored === 'string' && stored !== '') return stored;
  return Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/**
 * The calendar day before, or null when `day` is no day key. Pure date arithmetic: 24 hours before an instant
 * can be two days back when a clock change shortens the day.
 */
export function previousDayKey(day: unknown): string | null {
  if (typeof day !== 'string' || !/^\d{4}-\d{2}-\d{2}$/.test(day)) return null;
  const date = new Date(`${day}T00:00:00.000Z`);
  if (Number.isNaN(date.getTime())) return null;
  date.setUTCDate(date.getUTCDate() - 1);
  return dayKey(date.getUTCFullYear(), date.getUTCMonth() + 1, date.getUTCDate());
}

function dayKey(year: number, month: number, day: number): string {
  const digits = (value: number, length: number) => String(value).padStart(length, '0');
  return `${digits(year, 4)}-${digits(month, 2)}-${digits(day, 2)}`;
}

/** Making a formatter costs a hundred times what using one does, and days are asked for per stored row. */
function formatterOf(tz: string): Intl.DateTimeFormat {
  let formatter = formatters.get(tz);
  if (formatter === undefined) {
    formatter = new Intl.DateTimeFormat('en-US', {
      timeZone: tz,
      calendar: 'gregory',
      numberingSystem: 'latn',
      year: 'numeric',
      month: '2-digit',
      day: '2-digit',
    });
    formatters.set(tz, formatter);
  }
  return formatter;
}
