/*
 * Renders the panel for a page: a built-in colour row, surrounded by whatever parts are registered
 * for the page slots. An empty slot renders nothing, and each registered part has its own error
 * boundary, so one that fails to render doesn't take the others down. The page colour exists in a
 * stored form and in a form shown for the current theme. The colour row converts between the two
 * when it displays a colour and when the user picks one.
 */
import {
  DEFAULT_STORED_PAGE_COLOR,
  pageColorToShow,
  pageColorToStore,
  type Rgba,
} from '../../../shared/design/page-color.ts'
import {
  ColorInput,
  hexToRgba,
  PanelSection,
  PropertyGrid,
  rgbToHex,
  ToggleIconButton,
  useT,
  useTheme,
} from '../../design/index.ts'
import { useEditor } from '../controller/hooks.ts'
import { panelPartForSlot } from '../registry.ts'
import { SlotErrorBoundary } from '../shell/SlotErrorBoundary.tsx'
import { EditorOnlyControls } from './EditorOnlyControls.tsx'
import type { PageSectionProps, PanelParts } from './places.ts'

type PagePlace = Extract<keyof PanelParts, `page.${string}`>

/** The Design tab if no layer is selected. It contains settings of the page and of the file. */
export function PageSettings(props: PageSectionProps) {
  const t = useT()
  const put = (name: PagePlace) => {
    const Found = panelPartForSlot(name)
    return (
      Found && (
        <SlotErrorBoundary key={name} name={`panel ${name}`}>
          <Found {...props} />
        </SlotErrorBoundary>
      )
    )
  }
  // Relaunch, export and `page.mcp` stay outside the fieldset, so a user who may only view the
  // file doesn't find them disabled by it.
  return (
    <>
      {put('page.relaunch')}
      <EditorOnlyControls>
        <PanelSection title={t('Page')} actions={put('page.mode-button')}>
          <PropertyGrid>
            <PageColorRow {...props} />
            {put('page.mode-rows')}
          </PropertyGrid>
        </PanelSection>
        {put('page.styles')}
      </EditorOnlyControls>
      {props.node && put('page.export')}
      {put('page.mcp')}
    </>
  )
}

const UNDO_LABEL = 'Page colour'

function PageColorRow({ page, node, onPick }: PageSectionProps) {
  const t = useT()
  const ed = useEditor()
  const theme = useTheme().resolved
  // The defaults fill in whatever the page doesn't have. Without a node, this is the default
  // colour.
  const stored: Rgba = { ...DEFAULT_STORED_PAGE_COLOR, ...node?.backgroundColor }
  const shown = pageColorToShow(stored, theme)
  const hex = rgbToHex(shown)
  // Only an explicit false hides the colour. A missing value counts as visible.
  const hidden = node?.backgroundEnabled === false
  const write = (color: Rgba, info: { final: boolean }) =>
    ed.edit(UNDO_LABEL, info, () => ed.engine.setProps([page], { backgroundColor: color }))
  return (
    <div className="design-paint-row">
      <ColorInput
        label={t('Color')}
        color={hex}
        opacity={Math.round(shown.a * 100)}
        swatchLabel={t('Solid color hex: {hex}', { hex: hex.slice(1).toUpperCase() })}
        onColor={(next, info, opacity) => {
          const color = hexToRgba(next)
          // Opacity comes in percent and alpha is stored from 0 to 1, so 50 becomes 0.5. If only
          // the colour changes, the stored alpha stays.
          const a = opacity === undefined ? stored.a : opacity / 100
          if (color) write(pageColorToStore({ ...color, a }, theme), info)
        }}
        onOpacity={(percent, info) => write({ ...stored, a: percent / 100 }, info)}
        onCancel={() => ed.cancelEdit()}
        onSwatchClick={(anchor) => onPick({ kind: 'page', page, anchor })}
      />
      <ToggleIconButton
        icon={hidden ? '24.hidden.small' : '24.eye.small'}
        label={t('Toggle visibility')}
        pressed={false}
        onClick={() => ed.setProps([page], { backgroundEnabled: hidden }, UNDO_LABEL)}
      />
    </div>
  )
}
