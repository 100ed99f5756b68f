import type { FromRoom } from '../../src/shared/cloud/room.ts'
import type { Service } from '../service.ts'

/** A notice for people who have a file open. Nothing is kept for those who haven't. */
export interface RoomNotice {
  key: string
  /** One person's id, everybody who may edit, or everybody. */
  to: string | 'editors' | 'all'
  notice: Extract<
    FromRoom,
    { t: 'notice' | 'requests' | 'review' | 'image' | 'comments' | 'dev-resources' | 'code-connect' }
  >
}

/** After the commit. */
export const tellRoom = (
  service: Service,
  key: string,
  to: RoomNotice['to'],
  notice: Omit<Extract<FromRoom, { t: 'notice' }>, 't'>,
) => tell(service, { key, to, notice: { t: 'notice', ...notice } })

/** A request to edit waits no longer: whoever counts them counts anew. */
export const tellAnswered = (service: Service, key: string) =>
  tell(service, { key, to: 'editors', notice: { t: 'requests' } })

export const tellReview = (service: Service, branchKey: string) =>
  tell(service, { key: branchKey, to: 'all', notice: { t: 'review' } })

export const tellImage = (service: Service, key: string, sha1: string) =>
  tell(service, { key, to: 'all', notice: { t: 'image', sha1 } })

export const tellComments = (service: Service, key: string) =>
  tell(service, { key, to: 'all', notice: { t: 'comments' } })

export const tellHandOff = (service: Service, key: string, what: 'dev-resources' | 'code-connect') =>
  tell(service, { key, to: 'all', notice: { t: what } })

const tell = (service: Service, notice: RoomNotice) => service.bus.tell('notice', JSON.stringify(notice))

/** For the rooms. */
export const onRoomNotice = (service: Service, hear: (notice: RoomNotice) => void) =>
  service.bus.on('notice', (text) => hear(JSON.parse(text)))
