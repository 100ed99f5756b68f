import { OK } from '../../../../../engine/index.ts'
import { keep, kept } from '../../../kept.ts'
import type { EditorController } from '../../controller/controller.ts'
import { WriteRefused } from '../../controller/controller.ts'

export type Profile = EditorController['engine']['colorProfile']
/** Convert: colours keep their look and get other numbers. Assign: the other way round. */
export type ProfileChange = 'convert' | 'assign'

export const PROFILE_NAME: Readonly<Record<Profile, string>> = { SRGB: 'sRGB', DISPLAY_P3: 'Display P3' }

const CHOICE_KEY = 'mirelo.colorProfileChange'

export const preferredChange = (): ProfileChange => (kept(CHOICE_KEY) === 'assign' ? 'assign' : 'convert')

/** One undo step, and none when the document has that profile. */
export function changeColorProfile(ed: EditorController, to: Profile, how: ProfileChange): void {
  keep(CHOICE_KEY, how)
  const { engine } = ed
  if (engine.colorProfile === to) return
  if (how === 'assign') ed.setProps(['0:0'], { documentColorProfile: to }, 'Assign color profile')
  else {
    const status = engine.command('CONVERT_COLORS', { to })
    if (status !== OK) throw new WriteRefused(status)
  }
}

/** An undo or a colleague may change the profile: everything is drawn anew then. */
export function followColorProfile({ engine }: EditorController): () => void {
  let known = engine.colorProfile
  if (known !== 'SRGB') engine.refreshColorProfile()
  const follow = () => {
    const now = engine.colorProfile
    if (now === known) return
    known = now
    engine.refreshColorProfile()
  }
  const ends = [engine.on('DOCUMENT_CHANGED', follow), engine.on('PEER_CHANGED', follow)]
  return () => ends.forEach((end) => void end())
}
