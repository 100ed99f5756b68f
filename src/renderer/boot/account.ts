/** The job roles a profile offers; stored in English and shown through `t`. */
export const ROLES = [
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

/** Which welcome screen an account's state shows. */
export function welcomeScreen(
  state: { loading?: boolean; signingIn?: boolean; user?: unknown } | null,
): 'splash' | 'signing-in' | 'welcome' {
  if (!state || state.loading || state.user) return 'splash'
  return state.signingIn ? 'signing-in' : 'welcome'
}
