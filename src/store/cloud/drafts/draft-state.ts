import { isObject } from '../../../shared/json.ts'
import type { FileMeta, FileSpace } from '../../../shared/store/index.ts'
import { readSentNames } from '../link-record.ts'

/** A location in an organisation. Without a folder, it is the user's drafts there. */
export type OrgDestination = Omit<FileSpace, 'key'>

/** The state of a draft in the cloud, as saved in the file's record. */
export interface DraftState {
  /** The account that the draft belongs to. */
  uid: string
  /** The draft's key at the service, or null if it has none yet. */
  key: string | null
  /** Set while the draft isn't registered at the service. */
  pendingCreate?: true
  /** The folder of an organisation for which the file was created. It moves there when it is registered. */
  into?: OrgDestination
  /** Set if the draft's document isn't on this device. */
  remote?: true
  /**
   * Set for an unchanged copy of another user's file to which the user has lost access. The value is the number of the
   * copy's last journal entry. If several devices of the user have such a copy, only one of them becomes a draft.
   */
  spare?: number
  /**
   * Set if the draft was renamed here and the service doesn't have the new name yet. Lists the names that were sent
   * since the service last confirmed one.
   */
  renamed?: string[]
  /**
   * Set if the draft is only on this device, because the user has cancelled its upload or it was deleted on another
   * device.
   */
  onlyHere?: true
}

/** Reads the state of a draft from a file's record. Returns null if the file isn't a draft. */
export function draftStateOf({ cloud }: Pick<FileMeta, 'cloud'>): DraftState | null {
  const { uid, key, pendingCreate, into, remote, spare, renamed, onlyHere } = cloud ?? {}
  if (typeof uid !== 'string') return null
  const names = readSentNames(renamed)
  return {
    uid,
    key: typeof key === 'string' ? key : null,
    ...(pendingCreate === true && { pendingCreate }),
    ...(isObject(into) && typeof into.orgId === 'string' && { into: into as unknown as OrgDestination }),
    ...(remote === true && { remote }),
    ...(typeof spare === 'number' && { spare }),
    ...(names && { renamed: names }),
    ...(onlyHere === true && { onlyHere }),
  }
}

/**
 * Whether a file is a leftover copy of an organisation's file to which the user has lost access. Earlier versions of
 * the application left such copies without a link to the service, so no list shows them.
 */
export const isLostOrgCopy = (
  { space, cloud }: Pick<FileMeta, 'space' | 'cloud'>,
  isLinked: boolean,
): boolean => Boolean(space) && cloud?.onlyHere === true && !isLinked

/** Whether a draft is registered at the service. */
export const isRegistered = (place: DraftState | null): place is DraftState & { key: string } =>
  place !== null && place.key !== null && !place.pendingCreate
