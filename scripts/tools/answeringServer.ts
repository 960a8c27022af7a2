import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A process that is sent a JSON answer for each path, and tells the address at which it serves them. */
process.once('message', (answers: Record<string, unknown>) => {
  const server = createServer((request, response) => {
    response.setHeader('Content-Type', 'application/json');
    response.end(JSON.stringify(answers[request.url ?? ''] ?? null));
  });
  server.listen(0, '127.0.0.1', () =>
    process.send!(`http://127.0.0.1:${(server.address() as AddressInfo).port}`),
  );
});
process.once('disconnect', () => process.exit());
