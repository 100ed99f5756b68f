import type { FromRoom } from '../../src/shared/cloud/room.ts'
import type { Service } from '../service.ts'

/** A notification for users who have a file open. It isn't stored for users who open the file later. */
export interface RoomNotice {
  key: string
  /** The ID of one user, `editors` for all users who may edit the file, or `all` for all users who have it open */
  to: string | 'editors' | 'all'
  notice: Extract<
    FromRoom,
    { t: 'notice' | 'requests' | 'review' | 'image' | 'comments' | 'dev-resources' | 'code-connect' }
  >
}

/** Sends a notification to users who have a file open. Call this after the transaction was committed. */
export const notifyRoom = (
  service: Service,
  fileKey: string,
  recipients: RoomNotice['to'],
  notice: Omit<Extract<FromRoom, { t: 'notice' }>, 't'>,
) => sendRoomNotice(service, { key: fileKey, to: recipients, notice: { t: 'notice', ...notice } })

/**
 * Notifies a file's editors that someone has answered a request for permission to edit, so that their clients update
 * the number of open requests.
 */
export const notifyRequestAnswered = (service: Service, key: string) =>
  sendRoomNotice(service, { key, to: 'editors', notice: { t: 'requests' } })

export const notifyReviewChanged = (service: Service, branchKey: string) =>
  sendRoomNotice(service, { key: branchKey, to: 'all', notice: { t: 'review' } })

export const notifyImageUploaded = (service: Service, key: string, sha1: string) =>
  sendRoomNotice(service, { key, to: 'all', notice: { t: 'image', sha1 } })

export const notifyCommentsChanged = (service: Service, key: string) =>
  sendRoomNotice(service, { key, to: 'all', notice: { t: 'comments' } })

export const notifyHandOffChanged = (service: Service, key: string, kind: 'dev-resources' | 'code-connect') =>
  sendRoomNotice(service, { key, to: 'all', notice: { t: kind } })

const sendRoomNotice = (service: Service, notice: RoomNotice) =>
  service.bus.publish('notice', JSON.stringify(notice))

/**
 * Calls `listener` for each notification to users who have a file open. The process that serves the file passes it on
 * to them.
 */
export const onRoomNotice = (service: Service, listener: (notice: RoomNotice) => void) =>
  service.bus.on('notice', (text) => listener(JSON.parse(text)))
