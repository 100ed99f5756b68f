/*
 * Provides the tool with which an agent shares the open file, by an invitation, by link access or
 * both. Arguments arrive unchecked, so they are validated first, then the changes are made one
 * after the other, and finally the file and its people are read again for the answer. With neither
 * argument, the tool only reports the current state.
 */
import { createTextResult, type ToolResult } from '../../../../shared/agents/tool-call.ts'
import { isObject } from '../../../../shared/json.ts'
import type { MultiplayerRepository } from '../../../../shared/store/multiplayer.ts'
import { getStoreClient } from '../../../../store/page/index.ts'
import { emailsNotSent } from '../../../sharing/invitation-texts.ts'
import {
  type AgentToolFunctions,
  rejectCall,
  requireFileKey,
  type ToolEnv,
} from '../../agents/calls/tool-env.ts'

type Sharing = Pick<MultiplayerRepository, 'invite' | 'setLinkAccess' | 'fileInfo' | 'people'>
type LinkAccess = Parameters<Sharing['setLinkAccess']>[1]

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
const MAX_EMAIL_LENGTH = 320
const LINK_ACCESS_LEVELS: readonly unknown[] = ['none', 'viewer', 'editor'] satisfies LinkAccess[]

/**
 * Takes a function instead of the service itself, so the store client is fetched only when the
 * tool is called.
 */
export const createShareTool =
  (sharing: () => Sharing) =>
  async (env: ToolEnv, { invite, linkAccess }: Readonly<Record<string, unknown>>): Promise<ToolResult> => {
    const fileKey = requireFileKey(env)
    // An invite that isn't an object, such as a bare string, leaves the address empty and is
    // rejected below.
    const { email, role }: Record<string, unknown> = isObject(invite) ? invite : {}
    const address = typeof email === 'string' ? email.trim() : ''
    if (invite != null && (address.length > MAX_EMAIL_LENGTH || !EMAIL.test(address)))
      rejectCall('invite.email: an email address.')
    // Both checks come before the first change, so a wrong level is noticed before an invitation
    // goes out.
    if (linkAccess != null && !LINK_ACCESS_LEVELS.includes(linkAccess))
      rejectCall('linkAccess: none, viewer or editor.')
    const files = sharing()
    // Any role other than 'editor' becomes 'viewer', the one with fewer rights.
    const invited = address
      ? await files.invite(fileKey, address, role === 'editor' ? 'editor' : 'viewer')
      : []
    const untold = emailsNotSent(invited)
    if (linkAccess != null) await files.setLinkAccess(fileKey, linkAccess as LinkAccess)
    const file = await files.fileInfo(fileKey)
    // The changes are already made here, so a failure to list the people gives an empty list
    // instead of an error.
    const people = await files.people(fileKey).catch(() => [])
    return createTextResult({ file, people, ...(untold.length > 0 && { noEmailWentOutTo: untold }) })
  }

export const tools: AgentToolFunctions = { share_file: createShareTool(() => getStoreClient().multiplayer) }
