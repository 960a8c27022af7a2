import { Ban, Bug, CalendarRange, House, PanelLeftClose, Settings, Users } from 'lucide-react';
import { memo, type ReactNode, startTransition, useOptimistic } from 'react';
import { Link, useLocation } from 'react-router-dom';
import { accountDisplayName } from '../account/index.ts';
import { captureEvent } from '../analytics/index.ts';
import { Avatar, Button, Card, cx, IconButton, usePicture } from '../kit/index.ts';
import type { LayoutModals } from '../navigation/index.ts';
import { LOGO_URL } from '../product/index.ts';
import { useAuthState, useTeamOwnerState } from '../state/index.ts';

const NAV_ITEMS = [
  { label: 'Home', to: '/', icon: <House /> },
  { label: 'Timeline', to: '/calendar', icon: <CalendarRange /> },
  { label: 'Blocks', to: '/blocks', icon: <Ban />, tourAnchor: 'blocks' },
];

/** The least height of the team list: three rows at the most, then it scrolls. */
export function sidebarListHeight(teams: number): number {
  const rows = Math.min(3, teams);
  return rows * 31 + (rows - 1) * 2 + 8;
}

const rowLook =
  'flex h-8 w-full items-center gap-2.5 rounded-control px-2.5 folded:justify-center text-left font-medium text-soft transition-colors duration-150 hover:bg-hover hover:text-text [&_svg]:size-4 [&_svg]:shrink-0';

/** The name of what a row of the sidebar leads to; read aloud also where only the picture is shown. */
const RowName = ({ children }: { children: string }) => (
  <span className="truncate folded:sr-only">{children}</span>
);

interface NavRowProps {
  to: string;
  icon: ReactNode;
  label: string;
  tourAnchor?: string;
  isShown: boolean;
  /** Marks the row at once; its page follows. */
  onPress: (to: string) => void;
}

function NavRow({ to, icon, label, tourAnchor, isShown, onPress }: NavRowProps) {
  return (
    <Link
      to={to}
      title={label}
      data-tour={tourAnchor}
      draggable={false}
      aria-current={isShown ? 'page' : undefined}
      onClick={() => startTransition(() => onPress(to))}
      className={cx(rowLook, isShown && 'bg-hover text-text [&_svg]:text-accent')}
    >
      {icon}
      <RowName>{label}</RowName>
    </Link>
  );
}

const TeamMark = ({ logoUrl }: { logoUrl?: string | null }) =>
  usePicture(logoUrl, 'size-4 rounded-[3px]') ?? <Users />;

interface SidebarProps {
  onOpenModal: LayoutModals['openModal'];
  /** Given where the sidebar can be put away. */
  onCollapse?: () => void;
}

/** Isn't drawn again with every dialog that opens. */
export const Sidebar = memo(function Sidebar({ onOpenModal, onCollapse }: SidebarProps) {
  const auth = useAuthState();
  const teamOwner = useTeamOwnerState();
  const { teams, showNav } = teamOwner;
  const name = accountDisplayName(auth.user?.user_metadata?.full_name, auth.user?.email);
  const avatar = auth.user?.user_metadata?.avatar_url;
  const [shownPath, markPath] = useOptimistic(useLocation().pathname);
  const rowTo = (to: string) => ({
    to,
    isShown: shownPath === to || (to !== '/' && shownPath.startsWith(`${to}/`)),
    onPress: markPath,
  });

  return (
    <aside className="flex h-full w-60 folded:w-19 shrink-0 flex-col border-line border-r bg-side">
      <div className="drag flex h-10 shrink-0 items-center px-3">
        {onCollapse && (
          <IconButton
            label="Collapse sidebar"
            title="Collapse sidebar"
            size="small"
            icon={<PanelLeftClose />}
            onClick={onCollapse}
            className="no-drag"
          />
        )}
      </div>
      <div
        className={cx(
          'flex shrink-0 items-center folded:justify-center gap-2.5 px-4 pb-4',
          onCollapse && 'drag',
        )}
      >
        <img src={LOGO_URL} alt="" width={28} height={28} draggable={false} />
        <span className="folded:hidden font-bold text-15">Workmosaic</span>
      </div>

      <nav aria-label="Primary" className="flex shrink-0 flex-col gap-0.5 px-2">
        {NAV_ITEMS.map((item) => (
          <NavRow key={item.to} {...item} {...rowTo(item.to)} />
        ))}
        {showNav && teams.length <= 1 && <NavRow {...rowTo('/team')} icon={<Users />} label="Team" />}
      </nav>

      {teams.length > 1 && (
        <nav
          aria-label="Teams"
          className="mt-3 flex flex-col gap-0.5 overflow-y-auto p-1 px-2"
          style={{ minHeight: sidebarListHeight(teams.length) }}
        >
          {teams.map((team) => (
            <NavRow
              key={team.team_id}
              {...rowTo(`/team/${team.team_id}`)}
              label={team.name}
              icon={<TeamMark logoUrl={team.logo_url} />}
            />
          ))}
        </nav>
      )}

      <div className="min-h-4 flex-1" />

      {!auth.isCheckingAuth && !auth.isAuthenticated && (
        <Card className="mx-3 folded:mx-1 mb-3 shrink-0 folded:border-0 folded:bg-transparent p-3 folded:p-0">
          <p className="mb-3 folded:sr-only font-medium">Sign in to Workmosaic</p>
          <Button
            look="primary"
            className="w-full"
            onClick={() => {
              captureEvent('signin_clicked', { source: 'sidebar' });
              auth.login();
            }}
          >
            Sign in
          </Button>
        </Card>
      )}

      <div className="flex shrink-0 flex-col gap-0.5 px-2 pb-2">
        <button type="button" title="Bug Report" className={rowLook} onClick={() => onOpenModal('help')}>
          <Bug /> <RowName>Bug Report</RowName>
        </button>
        <button type="button" title="Settings" className={rowLook} onClick={() => onOpenModal('settings')}>
          <Settings /> <RowName>Settings</RowName>
        </button>
      </div>
      <div className="shrink-0 border-line border-t p-2">
        <button
          type="button"
          title={name}
          className={cx(rowLook, 'h-11 text-text')}
          onClick={() => onOpenModal('settings', { tab: 'account' })}
        >
          <Avatar name={name} url={avatar} className="size-7.5" />
          <RowName>{name}</RowName>
        </button>
      </div>
    </aside>
  );
});
