/** The job roles that a user can choose for the profile. They are stored in English and translated when shown. */
export const JOB_ROLES = [
  'Design',
  'Development',
  'Product management',
  'User research',
  'Marketing',
  'Data analytics',
  'Education',
  'Student',
  'Other',
] as const

/** Returns the screen to show while no user is signed in, depending on the account's state. */
export function welcomeScreenFor(
  state: { loading?: boolean; signingIn?: boolean; user?: unknown } | null,
): 'splash' | 'signing-in' | 'welcome' {
  if (!state || state.loading || state.user) return 'splash'
  return state.signingIn ? 'signing-in' : 'welcome'
}
