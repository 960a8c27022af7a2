import express, { type Request } from 'express';
import { z } from 'zod';
import { type Backend, type BucketRules, checked, Refusal } from './backend.ts';

const Listing = z.object({ prefix: z.string() });
const Removal = z.object({ prefixes: z.array(z.string()) });

/** The storage service's refusal, in the form that its client reads. */
const refusal = (status: number, error: string, message: string) =>
  new Refusal(status, { statusCode: String(status), error, message });

/** Answers the data client's `storage.from(name)`. The objects are kept in the SQLite file, not as files. */
export function serveBucket({ db, http, callerOf }: Backend, name: string, rules: BucketRules): void {
  db.exec(`CREATE TABLE IF NOT EXISTS storage_objects (
    bucket TEXT NOT NULL, path TEXT NOT NULL, type TEXT NOT NULL, bytes BLOB NOT NULL, PRIMARY KEY (bucket, path)
  )`);
  const objects = '/storage/v1/object';
  const pathOf = (request: Request) => (request.params.path as unknown as string[]).join('/');
  const find = (path: string) =>
    db
      .prepare<[string, string], { type: string; bytes: Buffer }>(
        'SELECT type, bytes FROM storage_objects WHERE bucket = ? AND path = ?',
      )
      .get(name, path);

  const readBytes = express.raw({ type: () => true, limit: rules.maxBytes });
  http.post(`${objects}/${name}/*path`, readBytes, (request, response) => {
    const path = pathOf(request);
    if (!rules.mayManage(callerOf(request), path)) {
      throw refusal(403, 'Unauthorized', 'new row violates row-level security policy');
    }
    const type = request.get('content-type') ?? '';
    if (!rules.types.includes(type) || !Buffer.isBuffer(request.body)) {
      throw refusal(415, 'invalid_mime_type', `mime type ${type} is not supported`);
    }
    if (request.get('x-upsert') !== 'true' && find(path))
      throw refusal(409, 'Duplicate', 'The resource already exists');
    db.prepare('INSERT OR REPLACE INTO storage_objects VALUES (?, ?, ?, ?)').run(
      name,
      path,
      type,
      request.body,
    );
    response.json({ Key: `${name}/${path}` });
  });

  http.post(`${objects}/list/${name}`, (request, response) => {
    const caller = callerOf(request);
    const folder = checked(Listing, request.body).prefix.replace(/(?<=[^/])$/, '/');
    const paths = db
      .prepare<[string], string>('SELECT path FROM storage_objects WHERE bucket = ? ORDER BY path')
      .pluck()
      .all(name)
      .filter((path) => path.startsWith(folder) && rules.mayManage(caller, path));
    const names = new Set(paths.map((path) => path.slice(folder.length).split('/')[0]));
    response.json([...names].map((name) => ({ name })));
  });

  // Objects that the caller may not manage are skipped without an error, as rows of a table are.
  http.delete(`${objects}/${name}`, (request, response) => {
    const caller = callerOf(request);
    const remove = db.prepare('DELETE FROM storage_objects WHERE bucket = ? AND path = ?');
    const removed = checked(Removal, request.body).prefixes.filter(
      (path) => rules.mayManage(caller, path) && remove.run(name, path).changes > 0,
    );
    response.json(removed.map((name) => ({ name })));
  });

  http.get(`${objects}/public/${name}/*path`, (request, response) => {
    const object = rules.isPublic && find(pathOf(request));
    if (!object) throw refusal(404, 'not_found', 'Object not found');
    // Objects have the same origin as the page of mails, so no script in them may run.
    response.set({ 'X-Content-Type-Options': 'nosniff', 'Content-Security-Policy': 'sandbox' });
    response.type(object.type).send(object.bytes);
  });
}
