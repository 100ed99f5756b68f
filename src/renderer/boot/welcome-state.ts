/** Returns the screen to show while no user is signed in, depending on the account's state. */
export function welcomeScreenFor(
  state: { loading?: boolean; signingIn?: boolean; user?: unknown } | null,
): 'splash' | 'signing-in' | 'welcome' {
  if (!state || state.loading || state.user) return 'splash'
  return state.signingIn ? 'signing-in' : 'welcome'
}
