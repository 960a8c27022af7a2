import { lazy, Suspense } from 'react';
import { createHashRouter, Navigate, useParams } from 'react-router-dom';
import { HomePage } from '../home/index.ts';
import { AppShell } from '../shell/index.ts';
import { useOnDemand } from '../useOnDemand.ts';
import { NotFound, RouteError } from './ErrorScreen.tsx';

const Calendar = lazy(() => import('../timelinePage/index.ts').then((m) => ({ default: m.Calendar })));
const BlocksPage = lazy(() => import('../blockingPage/index.ts').then((m) => ({ default: m.BlocksPage })));
const loadTeamPage = () => import('../teamPage/index.ts');

/** Keyed by the team, so that going from one to another builds a fresh page. */
function TeamRoute() {
  const { teamId } = useParams();
  const loaded = useOnDemand(loadTeamPage);
  return loaded && <loaded.TeamPage key={teamId ?? ''} routeTeamId={teamId} />;
}

const page = (element: React.ReactNode) => ({
  element: <Suspense fallback={null}>{element}</Suspense>,
  errorElement: <RouteError />,
});

export const appRouter = createHashRouter([
  {
    path: '/',
    element: <AppShell />,
    errorElement: <RouteError />,
    children: [
      { index: true, ...page(<HomePage />) },
      { path: 'blocks', ...page(<BlocksPage />) },
      { path: 'calendar', ...page(<Calendar />) },
      { path: 'team', ...page(<TeamRoute />) },
      { path: 'team/:teamId', ...page(<TeamRoute />) },
    ],
  },
  { path: 'statistics', element: <Navigate to="/blocks" replace /> },
  { path: '/404', element: <NotFound /> },
  { path: '*', element: <Navigate to="/404" replace /> },
]);
