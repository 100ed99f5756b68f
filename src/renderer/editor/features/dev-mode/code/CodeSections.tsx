/*
 * Displays code as a list of sections, each with a copy button and, if it is long, a button that
 * shows the remaining lines. `CodeSections` tracks the Shift key and the pointer for all sections
 * together, so that it can mark the whole code when one click would copy everything. Copying works
 * on the sections themselves, not on the shortened lists of lines on the screen.
 */
import { useEffect, useState } from 'react'
import { formatSection, sectionsText } from '../../../../../shared/dev/code.ts'
import type { CodeLine, CodeSection } from '../../../../../shared/dev/inspection.ts'
import {
  hintText,
  SECTION_NAMES,
  splitDeclaration,
  visibleLines,
} from '../../../../../shared/dev/panel/code.ts'
import { Button, copyTextWithToast, Icon, IconButton, tooltipProps, useT } from '../../../../design/index.ts'
import './code.css'

/**
 * Follows the Shift key for the whole window. The listeners run in the capture phase, so they also
 * get events whose propagation is stopped further down.
 */
function useIsShiftPressed(): boolean {
  const [held, setHeld] = useState(false)
  useEffect(() => {
    const follow = (event: KeyboardEvent | PointerEvent) => setHeld(event.shiftKey)
    const end = () => setHeld(false)
    // Shift may already have been pressed when this component was mounted. Pointer events also say whether it is
    // pressed.
    addEventListener('pointerover', follow, true)
    addEventListener('keydown', follow, true)
    addEventListener('keyup', follow, true)
    // If the window loses focus, the release of Shift may never be reported here, so treat the key
    // as released. Blur events of single elements don't bubble, so this listener, which doesn't
    // capture, reacts to the window's own.
    addEventListener('blur', end)
    return () => {
      // The `true` has to be repeated here, because a capturing listener is not removed without
      // it.
      removeEventListener('pointerover', follow, true)
      removeEventListener('keydown', follow, true)
      removeEventListener('keyup', follow, true)
      removeEventListener('blur', end)
    }
  }, [])
  return held
}

/**
 * Shows a layer's code, divided into sections. While Shift is pressed, the copy button of each section copies the code
 * of all sections.
 */
export function CodeSections({ layer, sections }: { layer: string; sections: readonly CodeSection[] }) {
  const shift = useIsShiftPressed()
  // True while the pointer is over the copy button of one of the sections. The code is marked as a
  // whole if Shift is pressed at the same time.
  const [pointed, setPointed] = useState(false)
  return (
    <div className="dev-code" data-all={shift && pointed ? '' : undefined}>
      {sections.map((section, i) => (
        <Section
          // Sections of different text ranges can have the same name.
          key={`${i} ${section.name}`}
          layer={layer}
          section={section}
          shift={shift}
          onPoint={setPointed}
          onCopy={(all) => void copyTextWithToast(all ? sectionsText(sections) : formatSection(section))}
        />
      ))}
    </div>
  )
}

interface SectionProps {
  layer: string
  section: CodeSection
  shift: boolean
  onPoint: (over: boolean) => void
  /**
   * `all` is taken from the click event, so it is right even if the tracked Shift state is out of
   * date. In a section, `shift` merely sets the button's label.
   */
  onCopy: (all: boolean) => void
}

function Section({ layer, section, shift: isShiftPressed, onPoint, onCopy }: SectionProps) {
  const t = useT()
  // Holds the id of the unfolded layer instead of a boolean. React can reuse this component for
  // another layer whose section has the same position and name. The ids then differ, so the new
  // layer's section starts folded.
  const [unfolded, unfold] = useState<string | null>(null)
  const { name, language } = section
  const title = SECTION_NAMES.has(name) ? t(name) : name
  const { lines, hidden } = visibleLines(section, unfolded === layer)
  return (
    <section aria-label={title}>
      <header>
        <h3>{title}</h3>
        <IconButton
          icon="24.copy.small"
          label={isShiftPressed ? t('Copy all sections') : t('Copy {sectionName}', { sectionName: title })}
          onPointerEnter={() => onPoint(true)}
          onPointerLeave={() => onPoint(false)}
          onClick={(event) => onCopy(event.shiftKey)}
        />
      </header>
      <ol>
        {lines.map((line, i) => (
          // Lines have no id, but their order never changes, so the index can be the key.
          <Line key={i} line={line} language={language} />
        ))}
      </ol>
      {hidden > 0 && (
        <Button variant="ghost" onClick={() => unfold(layer)}>
          {t('Show {count} more', { count: hidden })}
        </Button>
      )}
    </section>
  )
}

function Line({ line, language }: { line: CodeLine; language: CodeSection['language'] }) {
  const t = useT()
  // Each level of `indent` is two characters wide, so level 3 is indented by 6ch.
  const { code, indent, hint } = line
  const { property, value, end } = splitDeclaration(code, language)
  // The info icon is left out if the line has no hint, or if there is no text for it.
  const about = hint && hintText(hint.id)
  return (
    <li>
      <code style={{ paddingInlineStart: `${indent * 2}ch` }}>
        {property}
        <span data-value={property ? '' : undefined}>
          {value.map(({ text, variable }, i) => (variable ? <var key={i}>{text}</var> : text))}
        </span>
        {end}
        {about && (
          <span role="img" aria-label={t(about, hint.params)} {...tooltipProps(t(about, hint.params))}>
            <Icon name="16.info" />
          </span>
        )}
      </code>
    </li>
  )
}
