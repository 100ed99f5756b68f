import { isObject } from '../../../shared/json.ts'
import type { FileMeta, FileSpace } from '../../../shared/store/index.ts'
import { namesSent } from '../link-record.ts'

/** A place in an organisation: without a folder, its person's drafts there. */
export type OrgDestination = Omit<FileSpace, 'key'>

/** Where a draft lives in the cloud, as the file's record keeps it. */
export interface DraftPlace {
  /** The account that it belongs to. */
  uid: string
  /** Its room; null while it has none. */
  key: string | null
  /** The service doesn't know of it yet. */
  pendingCreate?: true
  /** It was made for that place, and goes there as soon as the service knows of it. */
  into?: OrgDestination
  /** Its document isn't on this computer. */
  remote?: true
  /**
   * Nobody drew in it: it was a copy of somebody's file, up to this entry of its journal. A draft that another computer made
   * of the same file does as well.
   */
  spare?: number
  /** It got a new name here that the service lacks: those that went there since it had one. */
  renamed?: string[]
  /** It stays on this computer alone: the person canceled its upload, or it was deleted elsewhere. */
  onlyHere?: true
}

export function placeOf({ cloud }: Pick<FileMeta, 'cloud'>): DraftPlace | null {
  const { uid, key, pendingCreate, into, remote, spare, renamed, onlyHere } = cloud ?? {}
  if (typeof uid !== 'string') return null
  const names = namesSent(renamed)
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

/** A copy of an organisation's file that its person lost, as earlier builds left it: without a link, and in no list. */
export const isLeftBehind = (
  { space, cloud }: Pick<FileMeta, 'space' | 'cloud'>,
  isLinked: boolean,
): boolean => Boolean(space) && cloud?.onlyHere === true && !isLinked

/** Whether the service knows the draft. */
export const isRegistered = (place: DraftPlace | null): place is DraftPlace & { key: string } =>
  place !== null && place.key !== null && !place.pendingCreate
