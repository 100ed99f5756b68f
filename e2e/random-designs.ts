import type { EngineNodeChange } from '../src/shared/schema/index.ts'

type Fields = Partial<EngineNodeChange>

/** A layer of a generated design, as fields for the engine and as equivalent CSS. Tests compare the layout of both. */
export interface Design {
  fields: Fields
  css: string
  children: Design[]
}

const WORDS = 'plan trip north light coffee river paper cloud garden stone AVATAR To Travel, 2024'.split(' ')
const HUG = 'RESIZE_TO_FIT_WITH_IMPLICIT_SIZE'
const ALIGN = { MIN: 'flex-start', CENTER: 'center', MAX: 'flex-end', BASELINE: 'baseline' } as const
const JUSTIFY = {
  MIN: 'flex-start',
  CENTER: 'center',
  MAX: 'flex-end',
  SPACE_BETWEEN: 'space-between',
  SPACE_EVENLY_CSS: 'space-evenly',
  SPACE_AROUND: 'space-around',
} as const

/** Generates a random design of nested rows, columns, wrapped rows, grids and texts. */
export function generateDesign(random: () => number): Design {
  const pick = <T>(...of: readonly T[]): T => of[Math.floor(random() * of.length)]
  const whole = (from: number, to: number) => Math.floor(from + random() * (to - from + 1))
  const words = (count: number) => Array.from({ length: count }, () => pick(...WORDS)).join(' ')

  /**
   * Generates a random child. `room` says whether the parent's width is independent of its children, and `high` says
   * the same of its height. Only then can a child fill the parent in this direction.
   */
  function child(depth: number, flow: 'HORIZONTAL' | 'VERTICAL', room: boolean, high: boolean): Design {
    const kind = depth > 2 ? pick('box', 'text') : pick('box', 'text', 'text', 'frame')
    const alongRoom = flow === 'HORIZONTAL' ? room : high
    const grows = alongRoom && random() < 0.35
    const stretches = (flow === 'HORIZONTAL' ? high : room) && random() < 0.35
    const fields: Fields = {}
    let css = grows ? 'flex:1 1 0;' : 'flex:none;'
    if (grows) {
      fields.stackChildPrimaryGrow = 1
      const min = whole(60, 75)
      const max = whole(80, 160)
      fields.minSize = { value: flow === 'HORIZONTAL' ? { x: min, y: 0 } : { x: 0, y: min } }
      fields.maxSize = { value: flow === 'HORIZONTAL' ? { x: max, y: 0 } : { x: 0, y: max } }
      css +=
        flow === 'HORIZONTAL'
          ? `min-width:${min}px;max-width:${max}px;`
          : `min-height:${min}px;max-height:${max}px;`
    }
    if (stretches) {
      fields.stackChildAlignSelf = 'STRETCH'
      css += 'align-self:stretch;'
    }
    const fillsX = flow === 'HORIZONTAL' ? grows : stretches
    const fillsY = flow === 'HORIZONTAL' ? stretches : grows
    if (kind === 'frame') return frame(depth + 1, fields, css, fillsX, fillsY)
    if (kind === 'text') return text(fields, css, fillsX, fillsY)
    const size = { x: whole(4, 60), y: whole(4, 40) }
    if (!fillsX) css += `width:${size.x}px;`
    if (!fillsY) css += `height:${size.y}px;`
    return { fields: { ...fields, type: 'ROUNDED_RECTANGLE', size }, css, children: [] }
  }

  /** Returns random text: plain, with two styles, as a list, or with Hebrew between Latin words. */
  function content(fontSize: number): Fields['textData'] {
    const kind = pick('plain', 'plain', 'runs', 'list', 'Hebrew')
    if (kind === 'Hebrew')
      return { characters: `${words(whole(1, 2))} שלום עולם (2024) ${words(whole(1, 3))}` }
    if (kind === 'list') {
      const lineType = pick('ORDERED_LIST', 'UNORDERED_LIST') as 'ORDERED_LIST'
      const lines = [1, whole(1, 2), 1].map((indentationLevel) => ({ lineType, indentationLevel }))
      return { characters: lines.map(() => words(whole(1, 3))).join('\n'), lines }
    }
    const characters = words(whole(1, 8))
    if (kind === 'plain') return { characters }
    const fontName = { family: 'Inter', style: 'Bold', postscript: '' }
    let word = 0
    return {
      characters,
      characterStyleIDs: [...characters].map((letter) => (letter === ' ' ? word++ : word) % 3),
      styleOverrideTable: [
        { styleID: 1, fontName },
        { styleID: 2, fontSize: fontSize + 8 },
      ],
    }
  }

  function text(fields: Fields, css: string, fillsX: boolean, fillsY: boolean): Design {
    const fontSize = pick(11, 12, 14, 16, 20, 24)
    const spaced = random() < 0.2
    const lined = random() < 0.3
    const width = whole(110, 200)
    const fixed = fillsX || random() < 0.3
    return {
      fields: {
        ...fields,
        type: 'TEXT',
        textData: content(fontSize),
        fontSize,
        size: { x: width, y: 20 },
        textAutoResize: fillsY ? 'NONE' : fixed ? 'HEIGHT' : 'WIDTH_AND_HEIGHT',
        ...(spaced && { letterSpacing: { value: 3, units: 'PERCENT' as const } }),
        ...(lined && { lineHeight: { value: 150, units: 'PERCENT' as const } }),
      },
      css: `${css}${fillsX ? '' : fixed || fillsY ? `width:${width}px;` : 'width:max-content;'}`,
      children: [],
    }
  }

  function frame(depth: number, fields: Fields, css: string, fillsX: boolean, fillsY: boolean): Design {
    if (!fields.stackChildPrimaryGrow && random() < 0.15) return grid(fields, css, fillsX, fillsY)
    const stackMode = pick('HORIZONTAL', 'VERTICAL') as 'HORIZONTAL' | 'VERTICAL'
    const row = stackMode === 'HORIZONTAL'
    const fixedX = !fillsX && random() < 0.5
    const fixedY = !fillsY && random() < 0.3
    const wraps = row && (fixedX || fillsX) && random() < 0.3
    const size = { x: whole(160, 420), y: whole(120, 320) }
    const gap = whole(0, 16)
    // Give growing frames no padding. In CSS, it is added to the space that a growing child gets, but in this engine it
    // is included
    const most = fields.stackChildPrimaryGrow ? 0 : 20
    const [left, top, right, bottom] = [whole(0, most), whole(0, most), whole(0, most), whole(0, most)]
    const align = pick('MIN', 'CENTER', 'MAX', ...(row && !wraps ? (['BASELINE'] as const) : []))
    const justify = pick(...(Object.keys(JUSTIFY) as (keyof typeof JUSTIFY)[]), 'MIN' as const)
    // If the children are spread out over the frame, the engine ignores the gap between them. The CSS therefore gets no
    // gap either
    const spread = justify.startsWith('SPACE')
    const wide = fixedX || fillsX
    const high = fixedY || fillsY
    const children = Array.from({ length: whole(1, 5) }, () =>
      child(depth, stackMode, wide && !wraps, high && !wraps),
    )
    return {
      fields: {
        ...fields,
        type: 'FRAME',
        size,
        stackMode,
        stackSpacing: gap,
        stackHorizontalPadding: left,
        stackVerticalPadding: top,
        stackPaddingRight: right,
        stackPaddingBottom: bottom,
        stackPrimarySizing: (row ? wide : high) ? 'FIXED' : HUG,
        stackCounterSizing: (row ? high : wide) ? 'FIXED' : HUG,
        stackPrimaryAlignItems: justify,
        stackCounterAlignItems: align,
        ...(wraps && { stackWrap: 'WRAP' as const }),
      },
      css:
        `${css}display:flex;flex-direction:${row ? 'row' : 'column'};` +
        `${fixedX ? `width:${size.x}px;` : fillsX ? '' : 'width:max-content;'}${fixedY ? `height:${size.y}px;` : ''}` +
        `padding:${top}px ${right}px ${bottom}px ${left}px;${row ? `column-gap:${spread ? 0 : gap}px;row-gap:${gap}px` : `row-gap:${spread ? 0 : gap}px`};` +
        `align-items:${ALIGN[align]};justify-content:${JUSTIFY[justify]};` +
        (wraps ? `flex-wrap:wrap;align-content:${ALIGN[align]};` : ''),
      children,
    }
  }

  function grid(fields: Fields, css: string, fillsX: boolean, fillsY: boolean): Design {
    const columns = whole(1, 3)
    const sizing = Array.from({ length: columns }, () => pick('FIXED', 'FLEX') as 'FIXED' | 'FLEX')
    const values = sizing.map((type) => (type === 'FIXED' ? whole(30, 90) : whole(1, 3)))
    const size = { x: whole(200, 400), y: 100 }
    const gap = whole(0, 12)
    const track = (i: number) => ({ id: `9:${i + 1}`, position: String.fromCharCode(34 + i) })
    const children = Array.from({ length: whole(1, 6) }, (): Design => {
      const own = { x: whole(5, 40), y: whole(5, 40) }
      const fills = random() < 0.5
      return {
        fields: { type: 'ROUNDED_RECTANGLE', size: own, ...(fills && { stackChildPrimaryGrow: 1 }) },
        css: `height:${own.y}px;${fills ? 'width:auto;justify-self:stretch' : `width:${own.x}px`};`,
        children: [],
      }
    })
    return {
      fields: {
        ...fields,
        type: 'FRAME',
        size,
        stackMode: 'GRID',
        stackHorizontalPadding: 8,
        stackVerticalPadding: 8,
        stackPrimarySizing: 'FIXED',
        stackCounterSizing: fillsY ? 'FIXED' : HUG,
        gridReflowEnabled: true,
        gridAutoTracks: 'ROWS',
        gridColumnGap: gap,
        gridRowGap: gap,
        gridColumns: { entries: sizing.map((_, i) => track(i)) },
        gridColumnSizes: {
          entries: sizing.map((type, i) => ({
            id: track(i).id,
            trackSize: { maxSizing: { type, value: values[i] } },
          })),
        },
      },
      css:
        `${css}display:grid;padding:8px;gap:${gap}px;justify-items:start;align-items:start;align-content:start;` +
        `${fillsX ? '' : `width:${size.x}px;`}grid-template-columns:${sizing
          .map((type, i) => (type === 'FIXED' ? `${values[i]}px` : `minmax(0,${values[i]}fr)`))
          .join(' ')};`,
      children,
    }
  }

  return frame(0, {}, '', false, false)
}

export function designToHtml({ fields, css, children }: Design): string {
  if (fields.type !== 'TEXT') return `<div style="${css}">${children.map(designToHtml).join('')}</div>`
  const { characters = '', characterStyleIDs: ids, styleOverrideTable: table, lines } = fields.textData ?? {}
  let start = 0
  const paragraphs = characters.split('\n').map((paragraph, i) => {
    const runs: { id: number; text: string }[] = []
    for (const letter of paragraph) {
      const id = ids?.[start++] ?? 0
      if (runs.at(-1)?.id !== id) runs.push({ id, text: '' })
      runs[runs.length - 1].text += letter
    }
    start++
    const spans = runs.map(({ id, text }) => {
      const entry = table?.find(({ styleID }) => styleID === id)
      return `<span style="${textStyleCss({ ...fields, ...entry })}">${text}</span>`
    })
    const level = lines?.[i]?.indentationLevel ?? 0
    const spacing = i > 0 ? (fields.listSpacing ?? 0) : 0
    return `<p style="margin:${spacing}px 0 0 ${level * 1.5}em;${paragraphCss(fields)}">${spans.join('')}</p>`
  })
  return `<div data-text="${fields.textAutoResize}" style="${css}${textStyleCss(fields)}">${paragraphs.join('')}</div>`
}

function textStyleCss(fields: Fields): string {
  const weight = fields.fontVariations?.[0]?.value ?? (fields.fontName?.style === 'Bold' ? 700 : 400)
  const color = fields.fillPaints?.[0]?.color
  const features = [
    ...(fields.toggledOnOTFeatures ?? []).map((tag) => tag.toLowerCase()),
    ...(fields.fontVariantSlashedZero ? ['zero'] : []),
    ...(fields.fontVariantNumericSpacing === 'TABULAR' ? ['tnum'] : []),
  ]
  return [
    `font-size:${fields.fontSize}px;font-weight:${weight}`,
    fields.letterSpacing && `letter-spacing:${(fields.letterSpacing.value ?? 0) / 100}em`,
    fields.lineHeight && `line-height:${(fields.lineHeight.value ?? 0) / 100}`,
    color && `color:color(srgb ${color.r} ${color.g} ${color.b})`,
    features.length && `font-feature-settings:${features.map((tag) => `'${tag}'`)}`,
  ]
    .filter(Boolean)
    .join(';')
}

function paragraphCss({ textTruncation, textWrapStyle, leadingTrim }: Fields): string {
  if (textTruncation === 'ENDING') return 'white-space:pre;overflow:hidden;text-overflow:ellipsis'
  const balance = textWrapStyle === 'BALANCE' ? 'text-wrap-style:balance;' : ''
  const trim = leadingTrim === 'CAP_HEIGHT' ? 'text-box:trim-both cap alphabetic;' : ''
  return `white-space:pre-line;overflow-wrap:break-word;${balance}${trim}`
}
