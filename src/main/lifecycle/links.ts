import {
  fileKeyFromLink,
  isApplicationLink,
  type LinkedPosition,
  localFileKeyFromLink,
  localFolderIdFromLink,
  parseOpenIntent,
  signOnTenantFromLink,
} from '../../shared/shared-link.ts'
import type { Account } from '../account/account.ts'
import type { Platform } from '../platform/types.ts'
import type { QuestionDialogs } from '../question-dialogs.ts'
import { openFile } from '../tabs/open-tabs.ts'
import type { Windows } from '../windows/windows.ts'
import type { SignInGate } from './sign-in-gate.ts'

export interface LinkNeeds {
  platform: Platform
  questions: QuestionDialogs
  account: Account
  windows: Windows
  gate: SignInGate
}

/**
 * Opens the file or folder of a link to this application, or signs in to the organisation that it names. Links that
 * complete a sign-in are handled elsewhere.
 */
export function openDeepLink(services: LinkNeeds, url: string) {
  const { windows, gate } = services
  if (!isApplicationLink(url) || url.startsWith('quorix://auth/')) return
  const tenant = signOnTenantFromLink(url)
  if (tenant) return void signInByLink(services, tenant).catch(console.error)
  const folder = localFolderIdFromLink(url)
  if (folder) {
    gate.whenOpen(`link:${folder}`, () => {
      windows.front?.win.focus()
      windows.front?.tabs.goToFolder(folder)
    })
    return
  }
  const local = localFileKeyFromLink(url)
  const key = local ?? fileKeyFromLink(url)
  if (!key) return
  gate.whenOpen(`link:${key}`, () => {
    windows.front?.win.focus()
    if (local) void openLocalFile(windows, local, parseOpenIntent(url))
    else windows.front?.tabs.openSharedLink(key, url)
  })
}

/**
 * Signs in to the organisation that a link names, after asking the user. Any web page can contain such a link. It could
 * sign the user in to an account of the page's author, in which the user's next files would be stored.
 */
async function signInByLink({ platform, questions, account, windows, gate }: LinkNeeds, tenant: string) {
  await gate.started
  if (gate.needsNoSignIn) return
  platform.app.toFront()
  if (await questions.confirmSignInByLink(windows.front?.win ?? null)) await account.signIn({ tenant })
}

async function openLocalFile(windows: Windows, fileKey: string, place: LinkedPosition) {
  const tabs = windows.front?.tabs
  const state = await tabs?.files.state(fileKey)
  // Home shows a deleted file in the trash, or says that it no longer exists.
  if (state === 'gone') tabs?.goHome(fileKey)
  else if (tabs) openFile(tabs, { fileKey, title: typeof state === 'object' ? state.name : undefined, place })
}
