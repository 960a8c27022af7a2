import { ShieldHalf } from 'lucide-react';
import { desktopApi } from '../desktopApi.ts';
import { Button, Card, Notice } from '../kit/index.ts';

/** The page of the full-screen window; it must always offer a way out. */
export function BlockerApp() {
  return (
    <div className="grid h-full place-items-center bg-(--veil)">
      <Card className="w-105 bg-float shadow-float">
        <Notice
          icon={<ShieldHalf />}
          title="Back to what you planned?"
          action={
            <Button look="primary" size="large" onClick={() => void desktopApi()?.closeBlockerWindow()}>
              Close
            </Button>
          }
        >
          This is on your list of distractions.
        </Notice>
      </Card>
    </div>
  );
}
