import { Button, Card, Spinner } from '../kit/index.ts';

/** Stands where the ways to sign in were, for as long as one waits in the browser, which never tells of a refusal. */
export function BrowserWait({ onReopen, onCancel }: { onReopen(): void; onCancel(): void }) {
  return (
    <Card role="status" className="flex flex-col gap-2">
      <p className="flex items-center gap-2 font-medium">
        <Spinner /> Finish sign-in in your browser
      </p>
      <p className="text-soft">
        We opened Google in your default browser. Complete sign-in there and we'll bring you back
        automatically. If it failed or was cancelled, reopen the browser.
      </p>
      <div className="mt-1 flex gap-2">
        <Button autoFocus onClick={onReopen}>
          Reopen browser
        </Button>
        <Button look="quiet" onClick={onCancel}>
          Cancel
        </Button>
      </div>
    </Card>
  );
}
