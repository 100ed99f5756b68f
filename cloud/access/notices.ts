import type { FromRoom } from '../../src/shared/cloud/room.ts'
import type { Service } from '../service.ts'

/** A notice for people who have a file open. Nothing is kept for those who haven't. */
export interface RoomNotice {
  key: string
  /** One person's id, or everybody who may edit. */
  to: string | 'editors'
  notice: Extract<FromRoom, { t: 'notice' }>
}

/** After the commit. */
export const tellRoom = (
  service: Service,
  key: string,
  to: RoomNotice['to'],
  notice: Omit<RoomNotice['notice'], 't'>,
) =>
  service.bus.tell(
    'notice',
    JSON.stringify({ key, to, notice: { t: 'notice', ...notice } } satisfies RoomNotice),
  )

/** For the rooms. */
export const onRoomNotice = (service: Service, hear: (notice: RoomNotice) => void) =>
  service.bus.on('notice', (text) => hear(JSON.parse(text)))
