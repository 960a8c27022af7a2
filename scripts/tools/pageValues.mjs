import { readFileSync } from 'node:fs';
import { resolve } from 'node:path';
import { parseEnv } from 'node:util';

const root = resolve(import.meta.dirname, '../..');
const BACKEND = ['SUPABASE_URL', 'SUPABASE_ANON_KEY'];

/**
 * @template Values
 * @param {string} name
 * @param {(text: string) => Values} parse
 */
function readValues(name, parse) {
  try {
    return parse(readFileSync(resolve(root, name), 'utf8')) ?? {};
  } catch (error) {
    if (error.code === 'ENOENT') return {};
    throw new Error(`${name} cannot be read: ${error.message}`);
  }
}

/**
 * What the pages are built with, by the names and the order in which the background looks its values up; a packaged
 * program has only its file. Everybody can read the pages, so the other values, secrets among them, stay out.
 */
export function pageValues({ packaged = false } = {}) {
  const sources = [
    readValues('build-values.json', JSON.parse),
    ...(packaged ? [] : [readValues('.env', parseEnv), process.env]),
  ];
  const isForPages = ([name, value]) =>
    typeof value === 'string' && value !== '' && (name.startsWith('PUBLIC_') || BACKEND.includes(name));
  return Object.fromEntries(sources.flatMap((values) => Object.entries(values).filter(isForPages)));
}

/** For the bundler. @param {Record<string, string>} values */
export const definePageValues = (values) => ({ 'import.meta.env.BUILD_VALUES': JSON.stringify(values) });
