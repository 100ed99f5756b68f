import {
  intentFromLink,
  isOwnLink,
  keyFromLink,
  localFileOf,
  localFolderOf,
  tenantOfLink,
} from '../shared/shared-link.ts'
import type { Shell } from './shell.ts'
import { openFile } from './tabs/opening.ts'

/** Opens what a link of the application names. What ends a sign-in belongs to the sign-in. */
export function openLink(shell: Shell, url: string) {
  if (!isOwnLink(url) || url.startsWith('quorix://auth/')) return
  const tenant = tenantOfLink(url)
  if (tenant) {
    void shell.account.signIn({ tenant })
    return
  }
  const folder = localFolderOf(url)
  if (folder) {
    shell.gate.whenOpen(`link:${folder}`, () => {
      shell.windows.front?.win.focus()
      shell.windows.front?.tabs.goToFolder(folder)
    })
    return
  }
  const local = localFileOf(url)
  const key = local ?? keyFromLink(url)
  if (!key) return
  shell.gate.whenOpen(`link:${key}`, () => {
    shell.windows.front?.win.focus()
    if (local) void openLocalFile(shell, local, intentFromLink(url).nodeId)
    else shell.windows.front?.tabs.openSharedLink(key, url)
  })
}

async function openLocalFile(shell: Shell, fileKey: string, nodeId?: string) {
  const tabs = shell.windows.front?.tabs
  const state = await tabs?.files.state(fileKey)
  // Home shows it in Trash, or says that it is gone
  if (state === 'gone') tabs?.goHome(fileKey)
  else if (tabs)
    openFile(tabs, { fileKey, title: typeof state === 'object' ? state.name : undefined, nodeId })
}
