/*
 * Builds the layers for typical parts of an app's screen, such as bars, lists, forms and chats.
 * Each builder reads its texts and lists from `props`, with sample values for important ones that
 * are missing, and combines the helpers from `elements.ts` into one layer with nested children.
 * Where a block has several lists, the entries at the same index belong together. Optional parts
 * are spread into the children as an empty list when they have no text, so they leave no empty
 * layer behind. The builders keep no state between calls.
 */
import {
  createButton,
  createColumn,
  createForm,
  createImagePlaceholder,
  createRectangle,
  createRow,
  createSection,
  createText,
  createTrailingText,
  entryOr,
  type LayerSpec,
  readList,
  readText,
  sectionContentWidth,
} from './elements.ts'
import type { DraftTheme } from './theme.ts'
import type { BlockBuilder } from './web-blocks.ts'

/**
 * Has to match the whole value, in capitals or small letters. Anything else, such as "maybe",
 * counts as no.
 */
const YES_VALUES = /^(yes|true|1|evet)$/i
/** Matches the values that stand for a switch in a list of settings. */
const SWITCH_VALUES = /^(on|off)$/i

/**
 * Capital letters depend on the language: in Turkish, "i" becomes "İ" and not "I".
 */
const toCapitals = (theme: DraftTheme, words: string) => words.toLocaleUpperCase(theme.language)
/**
 * Returns a list so that callers can spread it: an empty title adds no layer.
 */
const createTitle = (theme: DraftTheme, words: string): LayerSpec[] =>
  words ? [createText(theme, 'heading', words, { name: 'Title', fill: true })] : []

/**
 * The knob's position comes from the alignment of the row: at the end when on, at the start when
 * off. The sizes depend on each other: 22 px for the knob plus 3 px of padding on both sides make
 * a height of 28 px, and the radius of 14 is half of that.
 */
function createSwitch(theme: DraftTheme, isOn: boolean): LayerSpec {
  const knob = createRectangle('Knob', '#FFFFFF', 22, { width: 22, radius: 11 })
  const fill = isOn ? theme.p.primary : theme.p.border
  return createRow('Switch', [knob], { pad: 3, radius: 14, width: 50, fill, justify: isOn ? 'MAX' : 'MIN' })
}

/** Titles with more characters than this get a smaller font size. */
const MAX_LARGE_TITLE_LENGTH = 18
/** The width of a message bubble with a long text, in px. A bubble with a short text is as wide as the text. */
const LONG_MESSAGE_WIDTH = 272
/** Messages with at least this number of characters count as long. */
const LONG_MESSAGE_LENGTH = 30

/**
 * The keys are the names by which blocks are looked up, so renaming one makes blocks with the old
 * name unknown here.
 */
export const APP_BLOCK_BUILDERS: Readonly<Record<string, BlockBuilder>> = {
  'status-bar'(L, props) {
    // The row below aligns these bars at their lower ends, so the growing heights look like steps.
    const bars = [4, 6, 8, 10].map((height) =>
      createRectangle('Bar', L.p.text, height, { width: 3, radius: 1 }),
    )
    // The padding of 2 px leaves 20 × 7 px of the 24 × 11 px outline. The charge is 16 px wide and
    // 7 px high, so the battery looks 80% full.
    const battery = createRow('Battery', [createRectangle('Charge', L.p.text, 7, { width: 16, radius: 1 })], {
      pad: 2,
      radius: 3,
      stroke: L.p.text,
      width: 24,
      height: 11,
    })
    return createRow(
      'Status bar',
      [
        createText(L, 'label', readText(props, 'time', '9:41'), { name: 'Time', fill: true }),
        createRow('Icons', [createRow('Signal', bars, { gap: 2, align: 'MAX', width: 'HUG' }), battery], {
          gap: 6,
          align: 'CENTER',
          width: 'HUG',
        }),
      ],
      { pad: [12, 24], justify: 'SPACE_BETWEEN', align: 'CENTER' },
    )
  },

  'top-bar'(L, props) {
    // Has no sample value, because a bar without an action is normal and then gets no layer for
    // it.
    const action = readText(props, 'action')
    const hasBack = YES_VALUES.test(readText(props, 'back', 'no'))
    const words = readText(props, 'title', 'Title')
    // The title and the action share one row, so a long action makes the title smaller too. "Order
    // confirmation" has exactly 18 characters and still gets the large size if the action is also
    // short.
    const isShort = words.length <= MAX_LARGE_TITLE_LENGTH && action.length <= MAX_LARGE_TITLE_LENGTH
    const leading = [
      ...(hasBack ? [createText(L, 'heading', '‹', { name: 'Back' })] : []),
      createText(L, isShort ? 'title' : 'heading', words, { name: 'Title', fill: true }),
    ]
    return createRow(
      'Top bar',
      [
        createRow('Leading', leading, { gap: L.s, align: 'CENTER' }),
        ...(action ? [createTrailingText(L, 'label', action, { name: 'Action', color: L.p.primary })] : []),
      ],
      { pad: [L.s, 16], gap: L.s, justify: 'SPACE_BETWEEN', align: 'CENTER' },
    )
  },

  search(theme, props) {
    const { muted } = theme.p
    // The two arcs form a circle with a radius of 5 around (8, 8), and the handle starts at its
    // edge. The colour is written into the SVG as text, so the icon has the same colour as the
    // placeholder beside it.
    const glass = `<svg xmlns="http://www.w3.org/2000/svg" width="18" height="18" viewBox="0 0 18 18"><path d="M13 8A5 5 0 1 1 3 8A5 5 0 0 1 13 8ZM11.6 11.6L16 16" fill="none" stroke="${muted}" stroke-width="1.6"/></svg>`
    const words = createText(theme, 'body', readText(props, 'placeholder', 'Search'), {
      name: 'Placeholder',
      color: muted,
      fill: true,
    })
    return createRow(
      'Search',
      [
        createRow('Field', [{ svg: glass, name: 'Icon' }, words], {
          pad: [10, 12],
          gap: theme.s,
          radius: theme.r,
          fill: theme.p.surface,
          align: 'CENTER',
        }),
      ],
      { pad: [theme.s, 16] },
    )
  },

  chips(theme, props) {
    const chips = readList(props, 'chips', ['All', 'New', 'Popular'])
    // A blank `selected` falls back to the first chip. A value that equals none of the chips
    // highlights none of them.
    const selected = readText(props, 'selected') || chips[0]
    return createRow(
      'Chips',
      chips.map((chip) => {
        // Compares the exact text, so "new" doesn't select "New", and two chips with the same text
        // are highlighted together.
        const isOn = chip === selected
        return createRow(
          chip,
          [
            createText(theme, 'small', chip, {
              name: 'Label',
              color: isOn ? theme.p.onPrimary : theme.p.text,
            }),
          ],
          { pad: [6, 12], radius: 100, fill: isOn ? theme.p.primary : theme.p.surface, width: 'HUG' },
        )
      }),
      { gap: theme.s, pad: [theme.s, 16], wrap: true },
    )
  },

  'list-rows'(L, props) {
    // Both lists are matched to `items` by position and have no sample values. The number of rows
    // depends on `items` alone, so surplus subtitles or values are ignored.
    const [subtitles, values] = [readList(props, 'subtitles'), readList(props, 'values')]
    const items = readList(props, 'items', ['First item', 'Second item', 'Third item'])
    return createSection(L, 'List', [
      ...createTitle(L, readText(props, 'title')),
      ...items.map((item, i) => {
        // A row without a subtitle or a value leaves out that layer, while the other rows keep
        // theirs.
        const [subtitle, value] = [entryOr(subtitles, i), entryOr(values, i)]
        return createRow(
          'Row',
          [
            createRectangle('Thumbnail', L.p.placeholder, 44, { width: 44, radius: L.r }),
            createColumn(
              'Text',
              [
                createText(L, 'label', item, { name: 'Title', fill: true }),
                ...(subtitle ? [createText(L, 'small', subtitle, { name: 'Subtitle', fill: true })] : []),
              ],
              { gap: 2 },
            ),
            ...(value ? [createTrailingText(L, 'label', value, { name: 'Value' })] : []),
          ],
          { gap: 1.5 * L.s, align: 'CENTER' },
        )
      }),
    ])
  },

  // The image has to reach the edges of the card, so the padding belongs to the column with the
  // words and not to the card itself. The image has a corner radius of 0 because the card clips
  // its contents to its own rounded corners.
  card: (theme, props) =>
    createSection(theme, 'Card', [
      createColumn(
        'Card',
        [
          createImagePlaceholder(
            theme,
            readText(props, 'image', 'Image'),
            sectionContentWidth(theme),
            180,
            0,
          ),
          createColumn(
            'Words',
            [
              createText(theme, 'heading', readText(props, 'title', 'Card title'), {
                name: 'Title',
                fill: true,
              }),
              createText(theme, 'body', readText(props, 'body', 'One or two sentences about it.'), {
                name: 'Body',
                fill: true,
                color: theme.p.muted,
              }),
              createButton(theme, readText(props, 'cta', 'See more'), 'primary', true),
            ],
            { pad: 2 * theme.s, gap: 1.5 * theme.s },
          ),
        ],
        { fill: theme.p.surface, radius: theme.r, clip: true },
      ),
    ]),

  'profile-header'(L, props) {
    // Splits a stat into a value and a label if its first word contains a digit: "128 Posts"
    // becomes "128" and "Posts", and "1.2k mutual friends" becomes "1.2k" and "mutual friends".
    // Other stats, such as "Posts 128" or "128", become a value without a label. `slice(1)` drops
    // the full match, so both cases give a pair.
    const stats = readList(props, 'stats').map(
      (stat) => /^(\S*\d\S*)\s+(.+)$/.exec(stat)?.slice(1) ?? [stat, ''],
    )
    // `as const` keeps the type of "CENTER" exact when these options are spread into others.
    const centred = { fill: true, align: 'CENTER' } as const
    // The avatar is a circle because its radius is half of its 88 px. The row of stats is left out
    // if there are none, and a stat without a label names its column after its value.
    return createSection(
      L,
      'Profile header',
      [
        createRectangle('Avatar', L.p.placeholder, 88, { width: 88, radius: 44 }),
        createColumn(
          'Who',
          [
            createText(L, 'title', readText(props, 'name', 'Alex Morgan'), { name: 'Name', ...centred }),
            createText(L, 'body', readText(props, 'detail', '@alex'), {
              name: 'Detail',
              color: L.p.muted,
              ...centred,
            }),
          ],
          { gap: 0.5 * L.s },
        ),
        ...(stats.length > 0
          ? [
              createRow(
                'Stats',
                stats.map(([value = '', label = '']) =>
                  createColumn(label || value, [
                    createText(L, 'heading', value, { name: 'Value', ...centred }),
                    ...(label ? [createText(L, 'small', label, { name: 'Label', ...centred })] : []),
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
    // The value decides what the end of the row shows. "On" and "off" in any case become a switch,
    // other texts such as "English" are shown as they are, and an empty value becomes "›", as for
    // a row that opens another page.
    const line = (item: string, value: string) =>
      createRow(
        'Row',
        [
          createText(L, 'body', item, { name: 'Title', fill: true }),
          SWITCH_VALUES.test(value)
            ? createSwitch(L, /^on$/i.test(value))
            : createTrailingText(L, 'body', value || '›', { name: 'Value', color: L.p.muted }),
        ],
        { pad: [1.5 * L.s, 2 * L.s], gap: L.s, justify: 'SPACE_BETWEEN', align: 'CENTER' },
      )
    // The rows have their own padding and the group sets none, so the surface reaches around them.
    // The gap here only separates the heading from the group.
    return createSection(
      L,
      'Settings',
      [
        ...(heading ? [createText(L, 'small', toCapitals(L, heading), { name: 'Title', fill: true })] : []),
        createColumn(
          'Group',
          items.map((item, i) => line(item, entryOr(values, i))),
          { fill: L.p.surface, radius: L.r },
        ),
      ],
      { gap: L.s },
    )
  },

  'form-fields': (L, props) =>
    createForm(L, 'Form', {
      title: readText(props, 'title'),
      fields: readList(props, 'fields', ['Name', 'Email']),
      placeholders: readList(props, 'placeholders'),
      submit: '',
    }),

  buttons(theme, props) {
    // Without a text for it, the second button is left out, while the first one has a sample text.
    const second = readText(props, 'secondary')
    return createSection(
      theme,
      'Buttons',
      [
        createButton(theme, readText(props, 'primary', 'Continue'), 'primary', true),
        ...(second ? [createButton(theme, second, 'secondary', true)] : []),
      ],
      { gap: 1.5 * theme.s },
    )
  },

  'empty-state'(L, props) {
    const centred = { fill: true, align: 'CENTER' } as const
    const [heading, body] = [
      readText(props, 'title', 'Nothing here yet'),
      readText(props, 'body', 'What you add shows here.'),
    ]
    // The illustration is a circle: 60 is half of its width and height of 120.
    return createSection(
      L,
      'Empty state',
      [
        createImagePlaceholder(L, 'Illustration', 120, 120, 60),
        createColumn(
          'Words',
          [
            createText(L, 'heading', heading, { name: 'Title', ...centred }),
            createText(L, 'body', body, { name: 'Body', color: L.p.muted, ...centred }),
          ],
          { gap: L.s },
        ),
        createButton(L, readText(props, 'cta', 'Add something'), 'primary', true),
      ],
      { pad: [64, 32], gap: 3 * L.s, align: 'CENTER' },
    )
  },

  // The messages are separated by semicolons because a comma can be part of a message, as in
  // "Great, see you soon."
  chat: (theme, props) =>
    createSection(
      theme,
      'Chat',
      readList(props, 'messages', ['Hi! Are you coming?', 'On my way.', 'Great, see you soon.'], /;/).map(
        (message, i) => {
          // The messages don't say who wrote them, so the sides simply alternate: the first, third
          // and fifth come from the other person, the second and fourth from the user.
          const isMine = i % 2 === 1
          const isWide = message.length > LONG_MESSAGE_LENGTH
          // The text may fill the bubble only if the bubble has a fixed width. In a short message
          // the bubble takes its width from the text, so the text can't take its width from the
          // bubble.
          const words = createText(theme, 'body', message, {
            name: 'Message',
            color: isMine ? theme.p.onPrimary : theme.p.text,
            fill: isWide,
          })
          // The radius is at least 8, so bubbles stay rounded even if the theme has square
          // corners.
          const bubble = createRow('Bubble', [words], {
            pad: [10, 14],
            radius: Math.max(theme.r, 8),
            fill: isMine ? theme.p.primary : theme.p.surface,
            width: isWide ? LONG_MESSAGE_WIDTH : 'HUG',
          })
          // The bubble is narrower than the chat, so it needs this row around it to be moved to
          // one side.
          return createRow(isMine ? 'Me' : 'Them', [bubble], { justify: isMine ? 'MAX' : 'MIN' })
        },
      ),
      { gap: theme.s },
    ),

  'checkout-summary'(L, props) {
    const prices = readList(props, 'prices')
    const line = (item: string, price: string) =>
      createRow(
        'Line',
        [
          createText(L, 'body', item, { name: 'Item', fill: true }),
          createTrailingText(L, 'body', price, { name: 'Price' }),
        ],
        { gap: 2 * L.s, justify: 'SPACE_BETWEEN' },
      )
    // The amount is shown as given in `total`. Prices are texts with a currency, and nothing is
    // added up here.
    const total = createRow(
      'Total',
      [
        createText(L, 'heading', L.language === 'tr' ? 'Toplam' : 'Total', { name: 'Label', fill: true }),
        createTrailingText(L, 'heading', readText(props, 'total', '$0.00'), { name: 'Amount' }),
      ],
      { gap: 2 * L.s, justify: 'SPACE_BETWEEN' },
    )
    // An item without a price at the same position shows "$0.00", so each line keeps both columns.
    const lines = readList(props, 'items', ['Item', 'Shipping']).map((item, i) =>
      line(item, entryOr(prices, i, '$0.00')),
    )
    return createSection(L, 'Order summary', [
      createColumn('Summary', [...lines, createRectangle('Divider', L.p.border, 1), total], {
        gap: 1.5 * L.s,
        pad: 2 * L.s,
        fill: L.p.surface,
        radius: L.r,
      }),
      createButton(L, readText(props, 'cta', 'Pay now'), 'primary', true),
    ])
  },

  'tab-bar'(L, props) {
    const tabs = readList(props, 'tabs', ['Home', 'Search', 'Profile'])
    // Works as for the chips: a blank value selects the first tab, and an unknown one selects
    // none.
    const selected = readText(props, 'selected') || tabs[0]
    return createRow(
      'Tab bar',
      tabs.map((tab) => {
        // The icon and the label share this colour, which is the sole mark of the selected tab.
        const color = tab === selected ? L.p.primary : L.p.muted
        return createColumn(
          tab,
          [
            createRectangle('Icon', color, 24, { width: 24, radius: 6 }),
            createText(L, 'small', tab, { name: 'Label', color, fill: true, align: 'CENTER' }),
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
