import { FileLock } from 'lucide-react';
import { Notice } from '../kit/index.ts';

/** All that there is while the program waits for one of its files. The page is loaded anew when that can be read. */
export function UnreadableFile({ path }: { path: string }) {
  return (
    <main className="drag grid h-full place-items-center">
      <h1 className="sr-only">Workmosaic</h1>
      <Notice icon={<FileLock />} title="Workmosaic can't read its own file yet">
        <p>
          Another program may be using it, or its permissions have changed. Nothing is recorded meanwhile, and
          Workmosaic goes on by itself once it can.
        </p>
        <p className="no-drag selectable mt-3 break-all text-12">{path}</p>
      </Notice>
    </main>
  );
}
