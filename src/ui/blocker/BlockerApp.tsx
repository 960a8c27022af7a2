import { ShieldHalf } from 'lucide-react';
import { desktopApi } from '../desktopApi.ts';
import { Button, Card } from '../kit/index.ts';

/** The page of the full-screen window; it must always offer a way out. */
export function BlockerApp() {
  return (
    <main className="grid h-full place-items-center bg-(--veil)">
      <Card className="flex w-105 flex-col items-center gap-2 bg-float p-10 text-center shadow-float">
        <ShieldHalf aria-hidden className="mb-2 size-8 text-accent" />
        <h1 className="font-semibold text-20">Back to what you planned?</h1>
        <p className="text-soft">This is on your list of distractions.</p>
        <Button
          look="primary"
          size="large"
          className="mt-4"
          onClick={() => void desktopApi()?.closeBlockerWindow()}
        >
          Close
        </Button>
      </Card>
    </main>
  );
}
