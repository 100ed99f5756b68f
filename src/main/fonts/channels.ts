/*
 * Connects the pages' font calls to the font service. Arguments are checked here before they reach
 * the service: a bad single value makes the call fail, while bad entries in a list are dropped.
 * Calls that need files open a dialog on the window of the calling page, and answer with a shared
 * "cancelled" value if no file is chosen.
 */
import { fontCalls } from '../../shared/fonts/calls.ts'
import type { FontScope } from '../../shared/fonts/face.ts'
import { t } from '../../shared/i18n/index.ts'
import { registerCallHandlers, sendEventToPages } from '../calls.ts'
import type { Channels, Dialogs, View } from '../platform/types.ts'
import type { FontService } from './font-service.ts'

const CANCELLED = { cancelled: true } as const
const MAX_FILES = 200
const MAX_IDS = 500

function checkText(value: unknown, maxLength: number, argumentName: string): string {
  if (typeof value === 'string' && value && value.length <= maxLength) return value
  throw new Error(`fonts: ${argumentName}`)
}

/**
 * Filters before it cuts, so invalid entries don't use up places in the limit.
 */
const withoutInvalidTexts = (values: readonly string[], count: number, maxLength: number): string[] =>
  values.filter((each) => each !== '' && each.length <= maxLength).slice(0, count)

/** Validates a scope sent by a page: the organisation or team whose fonts the request is about. */
function parseFontScope(value: FontScope): FontScope {
  // Spreading turns a missing scope into an empty object, which then fails with the scope error
  // below. The result is built anew, so extra fields from the page are left out.
  const { type, orgId, teamId }: Record<string, unknown> = { ...value }
  const id = (raw: unknown) => checkText(raw, 100, 'scope')
  if (type === 'org') return { type, orgId: id(orgId) }
  if (type === 'team') return { type, orgId: id(orgId), teamId: id(teamId) }
  throw new Error('fonts: scope')
}

/** Handles requests about fonts from pages, and notifies the editors when fonts have changed. */
export function registerFontCalls(
  fonts: FontService,
  {
    channels,
    dialogs,
    views,
  }: { channels: Channels; dialogs: Pick<Dialogs, 'open'>; views: () => readonly View[] },
): void {
  const pick = (view: View, title: string, button: string, extensions: string[]) =>
    dialogs.open(view.window, { title, button, filters: [{ name: t('Fonts'), extensions }], many: true })

  registerCallHandlers(channels, fontCalls, {
    list: () => fonts.index(),
    read: ({ id }) => fonts.read(checkText(id, 400, 'id')),
    withSign: ({ codePoint }) => fonts.findFontWithCharacter(codePoint),
    preview: ({ family, text: letters }) =>
      fonts.google.loadPreviewFont(checkText(family, 200, 'family'), checkText(letters, 200, 'text')),

    uploaded: () => fonts.uploaded.list(),
    removeUploaded: ({ id }) => fonts.uploaded.remove(checkText(id, 400, 'id')),
    async upload(_none, view) {
      const paths = await pick(view, t('Upload font'), t('Upload'), ['ttf', 'otf', 'ttc', 'otc'])
      if (paths.length === 0) return CANCELLED
      const { failed } = await fonts.uploaded.add(paths)
      // Lists the fonts again after adding, so the page gets the complete list and not just the
      // new ones.
      return { fonts: await fonts.uploaded.list(), failed }
    },

    sharedList: ({ scope }) => fonts.shared.listFontsOfScope(parseFontScope(scope)),
    async sharedPick({ scope }, view) {
      // Checked before the dialog opens, so a bad scope fails without asking the user for files.
      const checked = parseFontScope(scope)
      const paths = await pick(view, t('Upload fonts'), t('Open'), ['ttf', 'otf'])
      return paths.length > 0 ? fonts.shared.prepareUpload(checked, paths.slice(0, MAX_FILES)) : CANCELLED
    },
    sharedUpload({ scope, tokens, licenceConfirmed, choices }) {
      const checked = parseFontScope(scope)
      if (!licenceConfirmed) throw new Error("fonts:sharedUpload: the licence isn't confirmed")
      const chosen = Object.entries(choices)
        .filter(([family]) => family.length <= 300)
        .slice(0, MAX_IDS)
      return fonts.shared.upload(
        checked,
        withoutInvalidTexts(tokens, MAX_FILES, 64),
        Object.fromEntries(chosen),
      )
    },
    sharedRemove({ scope, ids = [], family = '' }) {
      const checked = parseFontScope(scope)
      // An omitted family becomes '', which is filtered out and leaves undefined. With no valid ID
      // either, the request is refused before it reaches the service.
      const wanted = {
        ids: withoutInvalidTexts(ids, MAX_IDS, 64),
        family: withoutInvalidTexts([family], 1, 300)[0],
      }
      if (wanted.ids.length === 0 && !wanted.family) throw new Error('fonts:sharedRemove: ids or a family')
      return fonts.shared.remove(checked, wanted)
    },
  })
  // `views` is called at each change, so pages opened after registration are notified too.
  fonts.onChanged = (version) => sendEventToPages(views(), fontCalls, 'onChanged', { version })
}
