import { OK } from '../../../../../engine/index.ts'
import { readDeviceValue, writeDeviceValue } from '../../../device-storage.ts'
import type { EditorController } from '../../controller/controller.ts'
import { WriteRefused } from '../../controller/controller.ts'

export type Profile = EditorController['engine']['colorProfile']
/**
 * "convert" changes the colours' values, so that they look the same in the new profile. "assign" keeps the values, so
 * that the colours look different.
 */
export type ProfileChange = 'convert' | 'assign'

export const PROFILE_NAME: Readonly<Record<Profile, string>> = { SRGB: 'sRGB', DISPLAY_P3: 'Display P3' }

const CHOICE_KEY = 'mirelo.colorProfileChange'

export const loadPreferredProfileChange = (): ProfileChange =>
  readDeviceValue(CHOICE_KEY) === 'assign' ? 'assign' : 'convert'

/** Changes the document's colour profile as one undo step. Does nothing if the document already has this profile. */
export function changeColorProfile(
  ed: EditorController,
  newProfile: Profile,
  changeMethod: ProfileChange,
): void {
  writeDeviceValue(CHOICE_KEY, changeMethod)
  const { engine } = ed
  if (engine.colorProfile === newProfile) return
  if (changeMethod === 'assign')
    ed.setProps(['0:0'], { documentColorProfile: newProfile }, 'Assign color profile')
  else {
    const status = engine.command('CONVERT_COLORS', { to: newProfile })
    if (status !== OK) throw new WriteRefused(status)
  }
}

/** Redraws the document when its colour profile has changed, which can also happen through undo or by another user. */
export function redrawOnColorProfileChange({ engine }: EditorController): () => void {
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
