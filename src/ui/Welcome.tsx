import logo from './assets/logo.svg';

/** The first page: the frame of the window before anything is recorded. */
export function Welcome() {
  return (
    <div className="flex h-full">
      <aside className="w-60 shrink-0 border-line border-r bg-side">
        <div aria-hidden className="drag h-10" />
        <div className="flex items-center gap-2.5 px-4 py-2 font-semibold text-15">
          <img src={logo} alt="" className="size-7" />
          Workmosaic
        </div>
      </aside>
      <main className="relative grid min-w-0 flex-1 place-items-center">
        <div aria-hidden className="drag absolute inset-x-0 top-0 h-10" />
        <div className="max-w-100 text-center">
          <h1 className="font-semibold text-20">Your day starts here</h1>
          <p className="mt-2 text-soft">
            Work as you always do. Workmosaic turns it into a timeline of named tasks, on this computer.
          </p>
        </div>
      </main>
    </div>
  );
}
