/*
 * Offers replacements for fonts that the file uses but the device lacks. The button follows the
 * list of missing fonts and opens the dialog through a flag in the editor's UI state. The dialog
 * keeps one chosen family per missing font, derives the list of replacements from these choices at
 * each render, and passes it to replaceFontsInFile when the user confirms.
 */
import { useEffect, useState } from 'react'
import { closestStyleName, type FontFamilyGroup, fontKey } from '../../../../shared/fonts/match.ts'
import { Button, Dialog, RailItem, Select, showToast, useT } from '../../../design/index.ts'
import { WriteRefused } from '../../controller/controller.ts'
import { useEditor, useUi } from '../../controller/hooks.ts'
import { type FontName, fonts } from '../../fonts/index.ts'
import { useMissingFonts } from '../../session/document-fonts.ts'
import './missing-fonts.css'
import { type FontReplacement, replaceFontsInFile } from './replace-fonts.ts'

/**
 * Adds the dialog's flag to the shared UI state by merging into its interface. It is optional, and
 * a missing value counts as closed.
 */
declare module '../../controller/ui-state.ts' {
  interface EditorUiState {
    missingFontsOpen?: boolean
  }
}

/**
 * A button in the navigation strip that is shown while the file uses fonts that aren't available on this device. It
 * opens a dialog for replacing them.
 */
export function MissingFontsButton() {
  const t = useT()
  const ed = useEditor()
  const missing = useMissingFonts()
  const open = useUi((ui) => ui.missingFontsOpen === true)
  // Comes after the hooks, because React needs them to run in the same order at each render. It
  // also takes the dialog away once no font is missing.
  if (missing.length === 0) return null
  return (
    <>
      <RailItem
        compact
        icon="24.missing-fonts"
        label={t('Missing fonts')}
        active={open}
        data-missing-fonts={missing.length}
        onClick={() => ed.ui.set({ missingFontsOpen: true })}
      />
      {open && (
        <MissingFontsDialog missing={missing} onClose={() => ed.ui.set({ missingFontsOpen: false })} />
      )}
    </>
  )
}

/**
 * The value of the option that leaves a font as it is; the select also shows it for fonts without
 * a choice.
 */
const KEEP_FONT = ''

function MissingFontsDialog({ missing, onClose }: { missing: readonly FontName[]; onClose: () => void }) {
  const t = useT()
  const ed = useEditor()
  // Empty until the first load has finished, so the selects start with nothing but the option to
  // keep the font.
  const [families, setFamilies] = useState<FontFamilyGroup[]>([])
  /** The font family that the user has chosen as a replacement, for each missing font. */
  const [chosen, setChosen] = useState<Record<string, string>>({})
  // Loads the families again whenever the list changes, so a font that is installed while the
  // dialog is open can be chosen. The function returned by onListChange ends the subscription when
  // the dialog goes away.
  useEffect(() => {
    const load = () => void fonts.listFamilies().then(setFamilies)
    load()
    return fonts.onListChange(load)
  }, [])

  // A font without a choice, or whose chosen family has left the list, yields nothing. The user
  // picks a family alone; the style is the closest one that this family has, so replacing a bold
  // font looks for something near bold.
  const replacements = missing.flatMap((from): FontReplacement[] => {
    const found = families.find(({ family }) => family === chosen[fontKey(from)])
    return found
      ? [{ from, to: { family: found.family, style: closestStyleName(found.styles, from.style) } }]
      : []
  })
  // Closes the dialog after the replacement has worked. If the editor refuses the write, the
  // dialog stays open with the choices intact and a toast gives the reason; other errors are
  // passed on.
  const replace = () => {
    try {
      replaceFontsInFile(ed, replacements)
      onClose()
    } catch (error) {
      if (!(error instanceof WriteRefused)) throw error
      showToast({ message: t(error.message), kind: 'error' })
    }
  }
  const options = [
    { value: KEEP_FONT, label: t('Keep') },
    '-' as const,
    ...families.map(({ family }) => ({ value: family, label: family })),
  ]
  const footer = (
    <Button variant="primary" disabled={replacements.length === 0} onClick={replace}>
      {t('Replace fonts')}
    </Button>
  )
  return (
    <Dialog open title={t('Missing fonts')} size="medium" onClose={onClose} footer={footer}>
      <p className="missing-fonts-hint">
        {t(
          'Texts in these fonts keep their look until you edit them. Install a font, or choose another one.',
        )}
      </p>
      <ul className="missing-fonts">
        {missing.map((font) => (
          <li key={fontKey(font)}>
            <span>
              {font.family} <small>{font.style}</small>
            </span>
            <Select
              label={t('Replace {font}', { font: `${font.family} ${font.style}` })}
              width={180}
              value={chosen[fontKey(font)] ?? KEEP_FONT}
              options={options}
              onChange={(family) => setChosen({ ...chosen, [fontKey(font)]: family })}
            />
          </li>
        ))}
      </ul>
    </Dialog>
  )
}
