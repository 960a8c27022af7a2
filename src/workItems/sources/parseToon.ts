type ToonValue = string | boolean | null | ToonValue[] | ToonMap;
type ToonMap = { [key: string]: ToonValue };

interface Line {
  text: string;
  /** Without the indent and a list item's hyphen. */
  body: string;
  /** Where the body starts. */
  column: number;
  isItem: boolean;
}

/** key[count]{fields}: value */
const KEY_LINE = /^([A-Za-z_][\w.-]*)(?:\[(\d+)\])?(?:\{([^}]*)\})?:\s?([^\r]*)$/;
/** A comma and the cell after it. A quoted cell may itself contain commas. */
const CELL = /,(\s*"(?:[^"\\]|\\.)*"\s*(?=,|$)|[^,]*)/gs;
const WORDS = new Map([
  ['', null],
  ['null', null],
  ['true', true],
  ['false', false],
]);
const EXCERPT_CHARS = 60;

/**
 * Reads the part of the TOON format that the vendor's answers use: maps, counted lists of maps, and tables. Numbers
 * stay texts. What it can't read is an error, never an empty map. The error's message must not be logged, since it may
 * quote the vendor's answer.
 */
export function parseToon(text: unknown): ToonMap {
  if (typeof text !== 'string' || text.trim() === '') throw new Error('toon_empty');
  const lines = text
    .split('\n')
    .filter((line) => line.trim() !== '')
    .map(toLine);
  let position = 0;

  function readMap(column: number, isListItem = false): ToonMap {
    const first = position;
    const entries: [string, ToonValue][] = [];
    for (let line = lines[position]; line?.column === column; line = lines[position]) {
      if (line.isItem && !(isListItem && position === first)) break;
      const parts = KEY_LINE.exec(line.body);
      if (!parts) throw failure('toon_unreadable_line', line);
      position++;
      entries.push([parts[1], readValue(parts, column)]);
    }
    return Object.fromEntries(entries);
  }

  function readValue([, , count, fields, value]: (string | undefined)[], column: number): ToonValue {
    if (count !== undefined)
      return fields === undefined ? readList(Number(count)) : readTable(Number(count), fields);
    // Newer encoders write an empty list as [], and put the text "[]" in quotes.
    if (value === '[]') return [];
    if (value) return scalar(value);
    const next = lines[position];
    return next && next.column > column ? readMap(next.column) : null;
  }

  function readList(count: number): ToonMap[] {
    const maps: ToonMap[] = [];
    while (maps.length < count && lines[position]?.isItem) maps.push(readMap(lines[position].column, true));
    return maps;
  }

  function readTable(count: number, fields: string): ToonValue[] {
    const names = fields
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean);
    const rows = lines.slice(position, position + count);
    position += rows.length;
    return rows.map(({ body }) => {
      const cells = cellsOf(body);
      return names.length === 1
        ? cells[0]
        : Object.fromEntries(names.map((name, index) => [name, cells[index] ?? null]));
    });
  }

  const root = readMap(0);
  if (position < lines.length) throw failure('toon_trailing_content', lines[position]);
  return root;
}

function toLine(text: string): Line {
  const rest = text.trimStart();
  const isItem = rest.startsWith('- ');
  const body = isItem ? rest.slice(2) : rest;
  return { text, body, column: text.length - body.length, isItem };
}

function cellsOf(row: string): ToonValue[] {
  return [...`,${row}`.matchAll(CELL)].map(([, cell]) => scalar(cell));
}

function scalar(given: string): ToonValue {
  const text = given.trim();
  const word = WORDS.get(text);
  if (word !== undefined) return word;
  if (text.length < 2 || !text.startsWith('"') || !text.endsWith('"')) return text;
  try {
    return JSON.parse(text);
  } catch {
    return text.slice(1, -1);
  }
}

function failure(code: string, { text }: Line): Error {
  return new Error(`${code}: ${text.trim().slice(0, EXCERPT_CHARS)}`);
}
