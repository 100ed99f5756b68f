import type { FontScope } from '../../shared/fonts/face.ts'
import { t } from '../../shared/i18n/index.ts'
import type { Channels, Dialogs, View } from '../platform/types.ts'
import type { FontService } from './service.ts'

const MOST_FILES = 200
const MOST_IDS = 500

type Arguments = Record<string, unknown>

const record = (value: unknown): Arguments =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Arguments) : {}

function text(value: unknown, most: number, what: string): string {
  if (typeof value === 'string' && value && value.length <= most) return value
  throw new Error(`fonts: ${what}`)
}

const texts = (value: unknown, count: number, most: number): string[] =>
  (Array.isArray(value) ? value : [])
    .filter((item): item is string => typeof item === 'string' && item !== '' && item.length <= most)
    .slice(0, count)

/** A page's word for whose fonts it means. */
export function checkScope(value: unknown): FontScope {
  const { type, orgId, teamId } = record(value)
  const id = (raw: unknown) => text(raw, 100, 'scope')
  if (type === 'org') return { type, orgId: id(orgId) }
  if (type === 'team') return { type, orgId: id(orgId), teamId: id(teamId) }
  throw new Error('fonts: scope')
}

/** Answers the pages' font calls and tells the editors when the fonts changed. */
export function registerFontChannels(
  fonts: FontService,
  {
    channels,
    dialogs,
    views,
  }: { channels: Channels; dialogs: Pick<Dialogs, 'open'>; views: () => readonly View[] },
): void {
  const pages = ['editor', 'home'] as const
  const pick = (view: View, title: string, button: string, extensions: string[]) =>
    dialogs.open(view.window, { title, button, filters: [{ name: t('Fonts'), extensions }], many: true })

  channels.handle('fonts:list', ['editor'], () => fonts.index())
  channels.handle('fonts:read', pages, (_, arg) => fonts.read(text(record(arg).id, 400, 'id')))
  channels.handle('fonts:preview', ['editor'], (_, arg) => {
    const { family, text: letters } = record(arg)
    return fonts.google.preview(text(family, 200, 'family'), text(letters, 200, 'text'))
  })

  channels.handle('fonts:uploaded', pages, () => fonts.uploaded.list())
  channels.handle('fonts:remove-uploaded', pages, (_, arg) =>
    fonts.uploaded.remove(text(record(arg).id, 400, 'id')),
  )
  channels.handle('fonts:upload', pages, async (view) => {
    const paths = await pick(view, t('Upload font'), t('Upload'), ['ttf', 'otf', 'ttc', 'otc'])
    if (paths.length === 0) return { cancelled: true }
    const { failed } = await fonts.uploaded.add(paths)
    return { fonts: await fonts.uploaded.list(), failed }
  })

  channels.handle('fonts:shared-list', pages, (_, arg) =>
    fonts.shared.scopeFonts(checkScope(record(arg).scope)),
  )
  channels.handle('fonts:shared-pick', pages, async (view, arg) => {
    const scope = checkScope(record(arg).scope)
    const paths = await pick(view, t('Upload fonts'), t('Open'), ['ttf', 'otf'])
    return paths.length > 0
      ? fonts.shared.prepareUpload(scope, paths.slice(0, MOST_FILES))
      : { cancelled: true }
  })
  channels.handle('fonts:shared-upload', pages, (_, arg) => {
    const { scope, tokens, licenceConfirmed, choices } = record(arg)
    const checked = checkScope(scope)
    if (licenceConfirmed !== true) throw new Error("fonts:shared-upload: the licence isn't confirmed")
    const chosen = Object.entries(record(choices))
      .filter(([family, choice]) => family.length <= 300 && (choice === 'skip' || choice === 'replace'))
      .slice(0, MOST_IDS) as [string, string][]
    return fonts.shared.upload(checked, texts(tokens, MOST_FILES, 64), Object.fromEntries(chosen))
  })
  channels.handle('fonts:shared-remove', pages, (_, arg) => {
    const { scope, ids, family } = record(arg)
    const checked = checkScope(scope)
    const wanted = { ids: texts(ids, MOST_IDS, 64), family: texts([family], 1, 300)[0] }
    if (wanted.ids.length === 0 && !wanted.family) throw new Error('fonts:shared-remove: ids or a family')
    return fonts.shared.remove(checked, wanted)
  })

  fonts.onChanged = (version) => {
    for (const view of views())
      if (view.role === 'editor' && !view.destroyed) view.push('fonts:changed', { version })
  }
}
