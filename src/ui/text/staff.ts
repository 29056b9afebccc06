import type { Texts } from './texts.ts'

export const staff = {
  accountManagement: ['Staff management', 'Staff management'],
  addUser: ['Add staff member', 'Add staff member'],
  fullName: ['Full name', 'Full name'],
  role: ['salesperson', 'salesperson'],
  accountCreated: ['Staff account created', 'Staff account created'],
  activityUserEnabled: ['Staff member enabled', 'Staff member enabled'],
  activityUserDisabled: ['Staff member disabled', 'Staff member disabled'],
  confirmDisableUser: ['Disable this staff member?', 'Disable this staff member?'],
  confirmEnableUser: ['Enable this staff member?', 'Enable this staff member?'],
  userAccessWarning: [
    'This staff member’s access will change immediately on this computer.',
    'This staff member’s access will change immediately on this computer.',
  ],
  searchUsers: ['Search staff…', 'Search staff…'],
  allRoles: ['All roles', 'All roles'],
  lastLogin: ['Last login', 'Last login'],
  never: ['Never', 'Never'],
  editUser: ['Edit staff member', 'Edit staff member'],
  userUpdated: ['Staff member updated', 'Staff member updated'],
  resetPassword: ['Reset password', 'Reset password'],
  newPassword: ['New password', 'New password'],
  passwordReset: ['Password reset', 'Password reset'],
} as const satisfies Texts
