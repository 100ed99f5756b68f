/*
 * Answers the account calls of pages by passing them on to one `Account`, which keeps the state
 * and does the work. Keyboard and pointer input comes separately, as a message without an answer.
 */
import { accountCalls } from '../../shared/account/calls.ts'
import { registerCallHandlers } from '../calls.ts'
import type { Channels } from '../platform/types.ts'
import type { Account } from './account.ts'

export function registerAccountCalls(channels: Channels, account: Account): void {
  registerCallHandlers(channels, accountCalls, {
    async get() {
      // Waits until loading has finished, so that the page doesn't receive a state from before
      // that.
      await account.load()
      return account.state
    },
    signIn: (options) => account.signIn(options),
    cancelSignIn: () => account.cancelSignIn(),
    switchTo: ({ userId }) => account.switchTo(userId),
    signOut: () => account.signOut(),
    signOutAll: () => account.signOutAll(),
    staySignedIn: () => account.staySignedIn(),
    connect: ({ server }) => account.connect(server),
    disconnect: () => account.disconnect(),
    request: (asked) => account.request(asked),
  })
  // sent by the bridge script of each page when the user presses a key or uses the pointer
  channels.listen('account:input', ['editor', 'home', 'welcome', 'tabbar'], () => account.input())
}
