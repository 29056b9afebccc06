/*
 * Supplies the wording in both languages for adding, editing, enabling and disabling staff
 * accounts and for resetting their passwords. Once `index.ts` has merged it, its keys belong to
 * `TextKey`, so a misspelt key such as `addUsr` doesn't compile.
 */
import type { Texts } from './texts.ts'

/**
 * `userAccessWarning` and `staffPublishWarning` differ on when a change counts: at once on this
 * computer, or after the staff are published to the business. The right one depends on how the
 * staff sign in, so the two can't stand in for each other.
 */
export const staff = {
  accountManagement: ['Staff management', 'Gucunga abakozi'],
  addUser: ['Add staff member', 'Ongeraho umukozi'],
  fullName: ['Full name', 'Amazina yombi'],
  role: ['Role', 'Inshingano'],
  accountCreated: ['Staff account created', 'Konti y’umukozi yakozwe'],
  activityUserEnabled: ['Staff member enabled', 'Konti y’umukozi yafunguwe'],
  activityUserDisabled: ['Staff member disabled', 'Konti y’umukozi yahagaritswe'],
  confirmDisableUser: ['Disable this staff member?', 'Kuzimya konti y’uyu mukozi?'],
  confirmEnableUser: ['Enable this staff member?', 'Gufungura konti y’uyu mukozi?'],
  userAccessWarning: [
    'This staff member’s access will change immediately on this computer.',
    'Uburenganzira bw’uyu mukozi burahita buhinduka kuri iyi mudasobwa.',
  ],
  staffPublishWarning: [
    'The staff of this business sign in through the Cloud. What you change here counts once you choose “Publish staff to business”.',
    'Abakozi b’ubu bucuruzi binjira bakoresheje Cloud. Ibyo uhindura hano bizakurikizwa umaze guhitamo “Ohereza abakozi ku kigo”.',
  ],
  searchUsers: ['Search staff…', 'Shaka umukozi…'],
  allRoles: ['All roles', 'Inshingano zose'],
  lastLogin: ['Last login', 'Aheruka kwinjira'],
  never: ['Never', 'Nta na rimwe'],
  editUser: ['Edit staff member', 'Hindura umukozi'],
  userUpdated: ['Staff member updated', 'Konti y’umukozi yahinduwe'],
  resetPassword: ['Reset password', 'Hindura ijambo ry’ibanga'],
  newPassword: ['New password', 'Ijambo ry’ibanga rishya'],
  passwordReset: ['Password reset', 'Ijambo ry’ibanga ryahinduwe'],
} as const satisfies Texts
