import { Sunrise } from 'lucide-react';
import { Notice } from '../kit/index.ts';

export function HomePage() {
  return (
    <div className="grid min-h-full place-items-center">
      <Notice icon={<Sunrise />} title="Your day starts here">
        Work as you always do. Workmosaic turns it into a timeline of named tasks, on this computer.
      </Notice>
    </div>
  );
}
