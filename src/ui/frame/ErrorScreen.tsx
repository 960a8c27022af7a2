import { TriangleAlert } from 'lucide-react';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { Link, useLocation, useRouteError } from 'react-router-dom';
import { Button, Notice } from '../kit/index.ts';
import { ownMessageOf } from '../pageErrors.ts';

export function ErrorScreen({ error }: { error: unknown }) {
  return (
    <div className="grid h-full place-items-center">
      <Notice
        tone="bad"
        icon={<TriangleAlert />}
        title="Something went wrong"
        action={<Button onClick={() => location.reload()}>Reload</Button>}
      >
        <span className="selectable">{ownMessageOf(error) ?? 'An unexpected error occurred.'}</span>
      </Notice>
    </div>
  );
}

/** Replaces a whole branch of the pages whose drawing failed, until the page is loaded again. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    console.error('[ErrorBoundary]', error, info.componentStack);
  }

  override render() {
    return this.state.failure ? <ErrorScreen error={this.state.failure.error} /> : this.props.children;
  }
}

export function RouteError() {
  const error = useRouteError();
  console.error('[RouteError]', error);
  return <ErrorScreen error={error} />;
}

export function NotFound() {
  const { pathname } = useLocation();
  console.error('404 Error: User attempted to access non-existent route:', pathname);
  return (
    <main className="grid h-full place-items-center text-center">
      <div>
        <h1 className="font-semibold text-28">404</h1>
        <p className="mt-1 mb-4 text-soft">Oops! Page not found</p>
        <Link to="/" className="font-medium text-accent underline">
          Return to Home
        </Link>
      </div>
    </main>
  );
}
