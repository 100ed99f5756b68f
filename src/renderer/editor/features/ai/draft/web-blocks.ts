/*
 * Turns the blocks of a planned web page into layer specs. Each builder reads its texts and lists
 * from the block's props, falls back to sample content where a prop has a default, and nests rows
 * and columns whose colours, radius and gaps come from the draft theme. Lists that belong
 * together, such as questions and answers, are paired by index, and one of them decides how many
 * items are built. The builders share no state, so their order in the table doesn't matter.
 */
import {
  createButton,
  createColumn,
  createForm,
  createFrame,
  createImagePlaceholder,
  createRectangle,
  createRow,
  createSection,
  createText,
  entryOr,
  fontSizeOf,
  type LayerSpec,
  readList,
  readText,
  sectionContentWidth,
  type TextRole,
} from './elements.ts'
import type { BlockProps } from './plan.ts'
import type { DraftTheme } from './theme.ts'

/**
 * The props come from a model's answer. `parseBlockProps` checks only the types of the values, not
 * which props a block needs, so a builder must cope with any prop being absent.
 */
export type BlockBuilder = (theme: DraftTheme, props: BlockProps) => LayerSpec

/**
 * Used only for web themes; otherwise the cards get FILL and the row doesn't wrap. With `s` = 8,
 * three cards and their gaps take 3 × 380 + 2 × 24 = 1188 px.
 */
const FEATURE_WIDTH = 380
/**
 * Also the basis for choosing the price's text size, so a change here can switch prices between
 * the two sizes.
 */
const PRICING_PLAN_WIDTH = 360
/** The maximum width of texts in px, because longer lines are hard to read. */
const MAX_TEXT_WIDTH = 880
/** The average width of a character as a share of the font size. */
const CHARACTER_WIDTH = 0.6

/**
 * `options` is spread last, so a caller can still replace the HUG width.
 */
const createHugColumn = (name: string, children: LayerSpec[], options = {}) =>
  createColumn(name, children, { width: 'HUG', ...options })

/** Returns the large text size if the longest word fits into the column with it, otherwise the smaller one. */
const largestFittingRole = (theme: DraftTheme, words: readonly string[], width: number): TextRole => {
  // Each entry is measured as a whole, spaces included, because its text should stay on one line.
  // For an empty list, `Math.max` returns -Infinity and the large size is chosen.
  const longest = Math.max(...words.map((each) => each.length))
  // This is an estimate from the character count, not a measurement. At a font size of 64, six
  // characters need 6 × 64 × 0.6 = 230.4 px and fit into 296 px, but eight need 307.2 px and get
  // the title size.
  return longest * fontSizeOf(theme, 'display') * CHARACTER_WIDTH <= width ? 'display' : 'title'
}

/**
 * The text has to fill its parent's width, since a text only as wide as its characters would have
 * no room in which to be centred.
 */
const createCenteredText = (
  theme: DraftTheme,
  role: TextRole,
  words: string,
  name: string,
  color?: string,
): LayerSpec => createText(theme, role, words, { name, fill: true, align: 'CENTER', color })

/**
 * Both commas and pipes separate cells, so a cell can't contain either: "1,200" becomes two cells.
 * Empty cells are kept, so "a,,b" still puts b in the third column.
 */
const splitCells = (line: string) => line.split(/[,|]/).map((cell) => cell.trim())

/**
 * The keys are block names and are typed as plain strings, so the compiler doesn't notice a
 * misspelt or missing one. Some builders call the theme `L`; it is the same `DraftTheme`.
 */
export const WEB_BLOCK_BUILDERS: Readonly<Record<string, BlockBuilder>> = {
  nav: (theme, props) =>
    createRow(
      'Nav',
      [
        createText(theme, 'heading', readText(props, 'brand', 'Brand'), { name: 'Brand', fill: true }),
        createRow(
          'Links',
          readList(props, 'links', ['Product', 'Pricing', 'About']).map((link) =>
            createText(theme, 'label', link),
          ),
          { gap: 4 * theme.s, justify: 'MAX', wrap: true },
        ),
        createButton(theme, readText(props, 'cta', 'Get started')),
      ],
      { gap: 4 * theme.s, pad: [20, 120], align: 'CENTER', fill: theme.p.background },
    ),

  hero(theme, props) {
    // These two have no sample text. If one is empty, its layer is left out completely instead of
    // showing a placeholder.
    const [eyebrow, second] = [readText(props, 'eyebrow'), readText(props, 'secondary')]
    const words = [
      ...(eyebrow ? [createCenteredText(theme, 'label', eyebrow, 'Eyebrow', theme.p.primary)] : []),
      createCenteredText(
        theme,
        'display',
        readText(props, 'title', 'A headline that says what this is'),
        'Title',
      ),
      createCenteredText(
        theme,
        'body',
        readText(props, 'body', 'One or two sentences about it.'),
        'Body',
        theme.p.muted,
      ),
      createRow(
        'Buttons',
        [
          createButton(theme, readText(props, 'primary', 'Get started')),
          ...(second ? [createButton(theme, second, 'secondary')] : []),
        ],
        { gap: 2 * theme.s, justify: 'CENTER', wrap: true, pad: [theme.s, 0, 0, 0] },
      ),
    ]
    // Only the words are limited to the readable text width; the image gets the full content width
    // of the section.
    return createSection(
      theme,
      'Hero',
      [
        createColumn('Words', words, { width: MAX_TEXT_WIDTH, gap: 2 * theme.s, align: 'CENTER' }),
        createImagePlaceholder(
          theme,
          readText(props, 'image', 'Image'),
          sectionContentWidth(theme),
          560,
          theme.r,
        ),
      ],
      { gap: 7 * theme.s, align: 'CENTER' },
    )
  },

  'logo-row': (L, props) =>
    createSection(
      L,
      'Logos',
      [
        createCenteredText(L, 'small', readText(props, 'title', 'Trusted by teams everywhere'), 'Title'),
        createRow(
          'Logo row',
          readList(props, 'logos', ['Acme', 'Northwind', 'Globex', 'Initech']).map((logo) =>
            createText(L, 'heading', logo, { color: L.p.muted }),
          ),
          { gap: 7 * L.s, justify: 'CENTER', align: 'CENTER', wrap: true },
        ),
      ],
      { pad: [48, 120], gap: 3 * L.s },
    ),

  'feature-grid'(L, props) {
    // Split at semicolons, because descriptions are sentences that may contain commas. They are
    // matched to the features by index: a feature without a description gets the sample sentence,
    // and surplus descriptions are ignored.
    const details = readList(props, 'details', [], /;/)
    const intro = readText(props, 'body')
    const features = readList(props, 'features', ['Fast', 'Secure', 'Simple'])
    return createSection(L, 'Features', [
      createText(L, 'title', readText(props, 'title', 'Features'), { name: 'Title', fill: true }),
      ...(intro ? [createText(L, 'body', intro, { name: 'Body', fill: true, color: L.p.muted })] : []),
      createRow(
        'Feature grid',
        features.map((feature, i) =>
          createColumn(
            feature,
            [
              createRectangle('Icon', L.p.primary, 40, { width: 40, radius: L.r }),
              createText(L, 'heading', feature, { name: 'Title', fill: true }),
              createText(L, 'body', entryOr(details, i, 'A short sentence about this feature.'), {
                name: 'Description',
                fill: true,
                color: L.p.muted,
              }),
            ],
            {
              gap: 2 * L.s,
              pad: 3 * L.s,
              fill: L.p.surface,
              radius: L.r,
              width: L.web ? FEATURE_WIDTH : 'FILL',
            },
          ),
        ),
        { gap: 3 * L.s, wrap: L.web },
      ),
    ])
  },

  stats(theme, props) {
    const values = readList(props, 'values', ['10k+', '99.9%', '24/7'])
    const labels = readList(props, 'labels')
    const gap = 10 * theme.s
    // The space for one value if all columns share the row equally, after subtracting the gaps
    // between them. For example, three values in 1200 px with gaps of 80 px get (1200 − 160) / 3 ≈
    // 347 px each.
    const width = (sectionContentWidth(theme) - gap * (values.length - 1)) / values.length
    // One role is chosen from the longest value and used for all of them, so the numbers in the
    // row have the same size.
    const role = largestFittingRole(theme, values, width)
    return createSection(theme, 'Stats', [
      createRow(
        'Stat row',
        values.map((value, i) =>
          createColumn(
            entryOr(labels, i, 'Stat'),
            [
              createCenteredText(theme, role, value, 'Value'),
              createCenteredText(theme, 'body', entryOr(labels, i), 'Label', theme.p.muted),
            ],
            { gap: theme.s },
          ),
        ),
        { gap, justify: 'CENTER' },
      ),
    ])
  },

  pricing(theme, props) {
    const plans = readList(props, 'plans', ['Starter', 'Pro'])
    // Makes exactly one price per plan, which is why `prices[i]!` below can't be undefined. Plans
    // A and B with the single price $9 give $9 and $0; surplus prices are dropped.
    const prices = plans.map((_, i) => entryOr(readList(props, 'prices'), i, '$0'))
    // There is one list for the whole block, so every plan shows the same features.
    const features = readList(props, 'features', ['Unlimited projects', 'Email support'])
    const cta = readText(props, 'cta', 'Choose plan')
    // Subtracts the card's padding of 4 × `s` on both sides. With `s` = 8, 360 − 64 = 296 px are
    // left for the price.
    const role = largestFittingRole(theme, prices, PRICING_PLAN_WIDTH - 8 * theme.s)
    // Only the last plan gets the primary button, so the order of the plans decides which one
    // stands out.
    return createSection(theme, 'Pricing', [
      createCenteredText(theme, 'title', readText(props, 'title', 'Pricing'), 'Title'),
      createRow(
        'Plans',
        plans.map((plan, i) =>
          createColumn(
            plan,
            [
              createText(theme, 'heading', plan, { name: 'Plan', fill: true }),
              createText(theme, role, prices[i]!, { name: 'Price', fill: true }),
              ...features.map((feature) =>
                createText(theme, 'body', `✓ ${feature}`, {
                  name: 'Feature',
                  fill: true,
                  color: theme.p.muted,
                }),
              ),
              createButton(theme, cta, i === plans.length - 1 ? 'primary' : 'secondary', true),
            ],
            {
              gap: 2 * theme.s,
              pad: 4 * theme.s,
              fill: theme.p.surface,
              radius: theme.r,
              width: theme.web ? PRICING_PLAN_WIDTH : 'FILL',
            },
          ),
        ),
        { gap: 3 * theme.s, justify: 'CENTER', wrap: theme.web },
      ),
    ])
  },

  // The quotation marks are added here, so the `quote` prop should come without its own. The
  // avatar is a circle because its radius of 24 is half of its side of 48.
  testimonial: (theme, props) =>
    createSection(
      theme,
      'Testimonial',
      [
        createColumn(
          'Quote',
          [
            createCenteredText(
              theme,
              'title',
              `“${readText(props, 'quote', 'It changed how we work.')}”`,
              'Words',
            ),
            createRow(
              'Author',
              [
                createRectangle('Avatar', theme.p.placeholder, 48, { width: 48, radius: 24 }),
                createHugColumn('Who', [
                  createText(theme, 'label', readText(props, 'author', 'Alex Morgan'), { name: 'Name' }),
                  createText(theme, 'small', readText(props, 'role', 'Customer'), { name: 'Role' }),
                ]),
              ],
              { gap: 1.5 * theme.s, justify: 'CENTER', align: 'CENTER' },
            ),
          ],
          { width: MAX_TEXT_WIDTH, gap: 4 * theme.s },
        ),
      ],
      { align: 'CENTER', fill: theme.p.surface },
    ),

  faq(theme, props) {
    const answers = readList(props, 'answers', [], /;/)
    // The number of questions decides how many entries are built. Both lists are split at
    // semicolons, so that commas within a sentence don't separate entries.
    const questions = readList(props, 'questions', ['How does it work?', 'Can I cancel anytime?'], /;/)
    return createSection(
      theme,
      'FAQ',
      [
        createText(theme, 'title', readText(props, 'title', 'Frequently asked questions'), {
          name: 'Title',
          fill: true,
        }),
        ...questions.map((question, i) =>
          createColumn(
            'Question',
            [
              createText(theme, 'heading', question, { name: 'Question', fill: true }),
              createText(theme, 'body', entryOr(answers, i, 'A short answer.'), {
                name: 'Answer',
                fill: true,
                color: theme.p.muted,
              }),
            ],
            { gap: theme.s, pad: [3 * theme.s, 0] },
          ),
        ),
      ],
      { gap: theme.s },
    )
  },

  cta(theme, props) {
    // The texts lie on a band filled with the primary colour, so they need its matching
    // `onPrimary`. `as const` keeps CENTER as a literal type instead of widening it to string.
    const on = { fill: true, align: 'CENTER', color: theme.p.onPrimary } as const
    const label = readText(props, 'cta', 'Get started')
    const words = [
      createText(theme, 'title', readText(props, 'title', 'Ready to start?'), { name: 'Title', ...on }),
      createText(theme, 'body', readText(props, 'body', 'It takes a minute.'), { name: 'Body', ...on }),
    ]
    // Built by hand with the band's two colours swapped, so that the button stands out from the
    // primary background.
    const button = createRow(
      `${label} button`,
      [createText(theme, 'label', label, { name: 'Label', color: theme.p.primary })],
      {
        pad: [14, 24],
        radius: theme.r,
        fill: theme.p.onPrimary,
        width: 'HUG',
      },
    )
    return createSection(theme, 'Call to action', [
      createColumn('Band', [createColumn('Words', words, { gap: theme.s }), button], {
        pad: [8 * theme.s, 10 * theme.s],
        gap: 4 * theme.s,
        align: 'CENTER',
        fill: theme.p.primary,
        radius: 2 * theme.r,
      }),
    ])
  },

  form: (theme, props) =>
    createForm(theme, 'Form', {
      title: readText(props, 'title', 'Get in touch'),
      fields: readList(props, 'fields', ['Name', 'Email', 'Message']),
      placeholders: [],
      submit: readText(props, 'submit', 'Send'),
    }),

  table(theme, props) {
    const columns = readList(props, 'columns', ['Name', 'Status', 'Date'])
    const rows = readList(props, 'rows', [], /;/).map(splitCells)
    const cell = (words: string, isHead: boolean) =>
      createRow(
        'Cell',
        [
          createText(theme, isHead ? 'label' : 'body', words, {
            name: 'Text',
            fill: true,
            color: isHead ? theme.p.muted : theme.p.text,
          }),
        ],
        { pad: [1.5 * theme.s, 2 * theme.s] },
      )
    // Without rows, the table shows one row with a dash in each column instead of only its header.
    const lines = rows.length > 0 ? rows : [columns.map(() => '—')]
    // The columns decide how many cells a row has. With three columns, the row "Ann, Active" gets
    // an empty third cell, while a fourth cell would be dropped.
    return createSection(theme, 'Table', [
      createText(theme, 'title', readText(props, 'title', 'Overview'), { name: 'Title', fill: true }),
      createColumn(
        'Table',
        [
          createRow(
            'Header row',
            columns.map((name) => cell(name, true)),
            { fill: theme.p.surface },
          ),
          ...lines.map((cells) =>
            createRow(
              'Row',
              columns.map((_, i) => cell(cells[i] ?? '', false)),
              { stroke: theme.p.border },
            ),
          ),
        ],
        { radius: theme.r, stroke: theme.p.border, clip: true },
      ),
    ])
  },

  // The first padding is 0, so the divider sits at the very edge of the section.
  footer: (theme, props) =>
    createSection(
      theme,
      'Footer',
      [
        createRectangle('Divider', theme.p.border, 1),
        createFrame(
          'Links',
          'HORIZONTAL',
          [
            createText(theme, 'heading', readText(props, 'brand', 'Brand'), { name: 'Brand' }),
            createRow(
              'Link columns',
              readList(props, 'links', ['About', 'Careers', 'Privacy', 'Terms']).map((link) =>
                createText(theme, 'body', link, { color: theme.p.muted }),
              ),
              { gap: 4 * theme.s, justify: 'MAX', wrap: true },
            ),
          ],
          { gap: 8 * theme.s },
        ),
        createText(theme, 'small', readText(props, 'legal', '© All rights reserved.'), {
          name: 'Legal',
          fill: true,
        }),
      ],
      { pad: [0, 120, 48, 120] },
    ),
}
