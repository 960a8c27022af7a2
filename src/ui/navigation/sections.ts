/** The sidebar's places as the support assistant names them when it offers to take the person somewhere. */
export const NAV_SECTIONS = [
  { label: 'Home', to: '/' },
  { label: 'Timeline', to: '/calendar' },
  { label: 'Blocks', to: '/blocks', tabs: ['blocked', 'allowed', 'settings', 'statistics'] },
  { label: 'Team', to: '/team' },
];
