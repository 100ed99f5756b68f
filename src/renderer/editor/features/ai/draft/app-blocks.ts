import {
  button,
  column,
  entryOr,
  formBlock,
  imagePlaceholder,
  type LayerSpec,
  readList,
  readText,
  rect,
  row,
  section,
  sectionContentWidth,
  text,
  textAtRowEnd,
} from './elements.ts'
import type { DraftTheme } from './theme.ts'
import type { BlockBuilder } from './web-blocks.ts'

const YES_VALUES = /^(yes|true|1|evet)$/i
/** The values that a plan gives for a setting with a switch. */
const SWITCH_VALUES = /^(on|off)$/i

const toCapitals = (L: DraftTheme, words: string) => words.toLocaleUpperCase(L.language)
const title = (L: DraftTheme, words: string): LayerSpec[] =>
  words ? [text(L, 'heading', words, { name: 'Title', fill: true })] : []

function createSwitch(L: DraftTheme, isOn: boolean): LayerSpec {
  const knob = rect('Knob', '#FFFFFF', 22, { width: 22, radius: 11 })
  const fill = isOn ? L.p.primary : L.p.border
  return row('Switch', [knob], { pad: 3, radius: 14, width: 50, fill, justify: isOn ? 'MAX' : 'MIN' })
}

/** Longer titles, in characters, are set in a smaller size. */
const MAX_LARGE_TITLE_LENGTH = 18
/** The width of a message bubble with a long text, in px. A bubble with a short text is as wide as the text. */
const LONG_MESSAGE_WIDTH = 272
/** The number of characters from which a message counts as long. */
const LONG_MESSAGE_LENGTH = 30

export const APP_BLOCK_BUILDERS: Readonly<Record<string, BlockBuilder>> = {
  'status-bar'(L, props) {
    const bars = [4, 6, 8, 10].map((height) => rect('Bar', L.p.text, height, { width: 3, radius: 1 }))
    const battery = row('Battery', [rect('Charge', L.p.text, 7, { width: 16, radius: 1 })], {
      pad: 2,
      radius: 3,
      stroke: L.p.text,
      width: 24,
      height: 11,
    })
    return row(
      'Status bar',
      [
        text(L, 'label', readText(props, 'time', '9:41'), { name: 'Time', fill: true }),
        row('Icons', [row('Signal', bars, { gap: 2, align: 'MAX', width: 'HUG' }), battery], {
          gap: 6,
          align: 'CENTER',
          width: 'HUG',
        }),
      ],
      { pad: [12, 24], justify: 'SPACE_BETWEEN', align: 'CENTER' },
    )
  },

  'top-bar'(L, props) {
    const action = readText(props, 'action')
    const hasBack = YES_VALUES.test(readText(props, 'back', 'no'))
    const words = readText(props, 'title', 'Title')
    const isShort = words.length <= MAX_LARGE_TITLE_LENGTH && action.length <= MAX_LARGE_TITLE_LENGTH
    const leading = [
      ...(hasBack ? [text(L, 'heading', '‹', { name: 'Back' })] : []),
      text(L, isShort ? 'title' : 'heading', words, { name: 'Title', fill: true }),
    ]
    return row(
      'Top bar',
      [
        row('Leading', leading, { gap: L.s, align: 'CENTER' }),
        ...(action ? [textAtRowEnd(L, 'label', action, { name: 'Action', color: L.p.primary })] : []),
      ],
      { pad: [L.s, 16], gap: L.s, justify: 'SPACE_BETWEEN', align: 'CENTER' },
    )
  },

  search(L, props) {
    const { muted } = L.p
    const glass = `<svg xmlns="http://www.w3.org/2000/svg" width="18" height="18" viewBox="0 0 18 18"><path d="M13 8A5 5 0 1 1 3 8A5 5 0 0 1 13 8ZM11.6 11.6L16 16" fill="none" stroke="${muted}" stroke-width="1.6"/></svg>`
    const words = text(L, 'body', readText(props, 'placeholder', 'Search'), {
      name: 'Placeholder',
      color: muted,
      fill: true,
    })
    return row(
      'Search',
      [
        row('Field', [{ svg: glass, name: 'Icon' }, words], {
          pad: [10, 12],
          gap: L.s,
          radius: L.r,
          fill: L.p.surface,
          align: 'CENTER',
        }),
      ],
      { pad: [L.s, 16] },
    )
  },

  chips(L, props) {
    const chips = readList(props, 'chips', ['All', 'New', 'Popular'])
    const selected = readText(props, 'selected') || chips[0]
    return row(
      'Chips',
      chips.map((chip) => {
        const isOn = chip === selected
        return row(
          chip,
          [text(L, 'small', chip, { name: 'Label', color: isOn ? L.p.onPrimary : L.p.text })],
          { pad: [6, 12], radius: 100, fill: isOn ? L.p.primary : L.p.surface, width: 'HUG' },
        )
      }),
      { gap: L.s, pad: [L.s, 16], wrap: true },
    )
  },

  'list-rows'(L, props) {
    const [subtitles, values] = [readList(props, 'subtitles'), readList(props, 'values')]
    const items = readList(props, 'items', ['First item', 'Second item', 'Third item'])
    return section(L, 'List', [
      ...title(L, readText(props, 'title')),
      ...items.map((item, i) => {
        const [subtitle, value] = [entryOr(subtitles, i), entryOr(values, i)]
        return row(
          'Row',
          [
            rect('Thumbnail', L.p.placeholder, 44, { width: 44, radius: L.r }),
            column(
              'Text',
              [
                text(L, 'label', item, { name: 'Title', fill: true }),
                ...(subtitle ? [text(L, 'small', subtitle, { name: 'Subtitle', fill: true })] : []),
              ],
              { gap: 2 },
            ),
            ...(value ? [textAtRowEnd(L, 'label', value, { name: 'Value' })] : []),
          ],
          { gap: 1.5 * L.s, align: 'CENTER' },
        )
      }),
    ])
  },

  card: (L, props) =>
    section(L, 'Card', [
      column(
        'Card',
        [
          imagePlaceholder(L, readText(props, 'image', 'Image'), sectionContentWidth(L), 180, 0),
          column(
            'Words',
            [
              text(L, 'heading', readText(props, 'title', 'Card title'), { name: 'Title', fill: true }),
              text(L, 'body', readText(props, 'body', 'One or two sentences about it.'), {
                name: 'Body',
                fill: true,
                color: L.p.muted,
              }),
              button(L, readText(props, 'cta', 'See more'), 'primary', true),
            ],
            { pad: 2 * L.s, gap: 1.5 * L.s },
          ),
        ],
        { fill: L.p.surface, radius: L.r, clip: true },
      ),
    ]),

  'profile-header'(L, props) {
    const stats = readList(props, 'stats').map(
      (stat) => /^(\S*\d\S*)\s+(.+)$/.exec(stat)?.slice(1) ?? [stat, ''],
    )
    const centred = { fill: true, align: 'CENTER' } as const
    return section(
      L,
      'Profile header',
      [
        rect('Avatar', L.p.placeholder, 88, { width: 88, radius: 44 }),
        column(
          'Who',
          [
            text(L, 'title', readText(props, 'name', 'Alex Morgan'), { name: 'Name', ...centred }),
            text(L, 'body', readText(props, 'detail', '@alex'), {
              name: 'Detail',
              color: L.p.muted,
              ...centred,
            }),
          ],
          { gap: 0.5 * L.s },
        ),
        ...(stats.length > 0
          ? [
              row(
                'Stats',
                stats.map(([value = '', label = '']) =>
                  column(label || value, [
                    text(L, 'heading', value, { name: 'Value', ...centred }),
                    ...(label ? [text(L, 'small', label, { name: 'Label', ...centred })] : []),
                  ]),
                ),
                { gap: L.s },
              ),
            ]
          : []),
      ],
      { align: 'CENTER' },
    )
  },

  'settings-list'(L, props) {
    const values = readList(props, 'values')
    const heading = readText(props, 'title')
    const items = readList(props, 'items', ['Notifications', 'Dark mode', 'Language'])
    const line = (item: string, value: string) =>
      row(
        'Row',
        [
          text(L, 'body', item, { name: 'Title', fill: true }),
          SWITCH_VALUES.test(value)
            ? createSwitch(L, /^on$/i.test(value))
            : textAtRowEnd(L, 'body', value || '›', { name: 'Value', color: L.p.muted }),
        ],
        { pad: [1.5 * L.s, 2 * L.s], gap: L.s, justify: 'SPACE_BETWEEN', align: 'CENTER' },
      )
    return section(
      L,
      'Settings',
      [
        ...(heading ? [text(L, 'small', toCapitals(L, heading), { name: 'Title', fill: true })] : []),
        column(
          'Group',
          items.map((item, i) => line(item, entryOr(values, i))),
          { fill: L.p.surface, radius: L.r },
        ),
      ],
      { gap: L.s },
    )
  },

  'form-fields': (L, props) =>
    formBlock(L, 'Form', {
      title: readText(props, 'title'),
      fields: readList(props, 'fields', ['Name', 'Email']),
      placeholders: readList(props, 'placeholders'),
      submit: '',
    }),

  buttons(L, props) {
    const second = readText(props, 'secondary')
    return section(
      L,
      'Buttons',
      [
        button(L, readText(props, 'primary', 'Continue'), 'primary', true),
        ...(second ? [button(L, second, 'secondary', true)] : []),
      ],
      { gap: 1.5 * L.s },
    )
  },

  'empty-state'(L, props) {
    const centred = { fill: true, align: 'CENTER' } as const
    const [heading, body] = [
      readText(props, 'title', 'Nothing here yet'),
      readText(props, 'body', 'What you add shows here.'),
    ]
    return section(
      L,
      'Empty state',
      [
        imagePlaceholder(L, 'Illustration', 120, 120, 60),
        column(
          'Words',
          [
            text(L, 'heading', heading, { name: 'Title', ...centred }),
            text(L, 'body', body, { name: 'Body', color: L.p.muted, ...centred }),
          ],
          { gap: L.s },
        ),
        button(L, readText(props, 'cta', 'Add something'), 'primary', true),
      ],
      { pad: [64, 32], gap: 3 * L.s, align: 'CENTER' },
    )
  },

  chat: (L, props) =>
    section(
      L,
      'Chat',
      readList(props, 'messages', ['Hi! Are you coming?', 'On my way.', 'Great, see you soon.'], /;/).map(
        (message, i) => {
          const isMine = i % 2 === 1
          const isWide = message.length > LONG_MESSAGE_LENGTH
          const words = text(L, 'body', message, {
            name: 'Message',
            color: isMine ? L.p.onPrimary : L.p.text,
            fill: isWide,
          })
          const bubble = row('Bubble', [words], {
            pad: [10, 14],
            radius: Math.max(L.r, 8),
            fill: isMine ? L.p.primary : L.p.surface,
            width: isWide ? LONG_MESSAGE_WIDTH : 'HUG',
          })
          return row(isMine ? 'Me' : 'Them', [bubble], { justify: isMine ? 'MAX' : 'MIN' })
        },
      ),
      { gap: L.s },
    ),

  'checkout-summary'(L, props) {
    const prices = readList(props, 'prices')
    const line = (item: string, price: string) =>
      row(
        'Line',
        [
          text(L, 'body', item, { name: 'Item', fill: true }),
          textAtRowEnd(L, 'body', price, { name: 'Price' }),
        ],
        { gap: 2 * L.s, justify: 'SPACE_BETWEEN' },
      )
    const total = row(
      'Total',
      [
        text(L, 'heading', L.language === 'tr' ? 'Toplam' : 'Total', { name: 'Label', fill: true }),
        textAtRowEnd(L, 'heading', readText(props, 'total', '$0.00'), { name: 'Amount' }),
      ],
      { gap: 2 * L.s, justify: 'SPACE_BETWEEN' },
    )
    const lines = readList(props, 'items', ['Item', 'Shipping']).map((item, i) =>
      line(item, entryOr(prices, i, '$0.00')),
    )
    return section(L, 'Order summary', [
      column('Summary', [...lines, rect('Divider', L.p.border, 1), total], {
        gap: 1.5 * L.s,
        pad: 2 * L.s,
        fill: L.p.surface,
        radius: L.r,
      }),
      button(L, readText(props, 'cta', 'Pay now'), 'primary', true),
    ])
  },

  'tab-bar'(L, props) {
    const tabs = readList(props, 'tabs', ['Home', 'Search', 'Profile'])
    const selected = readText(props, 'selected') || tabs[0]
    return row(
      'Tab bar',
      tabs.map((tab) => {
        const color = tab === selected ? L.p.primary : L.p.muted
        return column(
          tab,
          [
            rect('Icon', color, 24, { width: 24, radius: 6 }),
            text(L, 'small', tab, { name: 'Label', color, fill: true, align: 'CENTER' }),
          ],
          { gap: 4, align: 'CENTER' },
        )
      }),
      {
        pad: [L.s, 8, 3 * L.s, 8],
        gap: 4,
        fill: L.p.background,
        stroke: L.p.border,
        justify: 'SPACE_BETWEEN',
      },
    )
  },
}
