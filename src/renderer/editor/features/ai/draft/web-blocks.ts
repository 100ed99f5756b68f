import {
  box,
  button,
  column,
  entryOr,
  fontSizeOf,
  formBlock,
  imagePlaceholder,
  type LayerSpec,
  readList,
  readText,
  rect,
  row,
  section,
  sectionContentWidth,
  type TextRole,
  text,
} from './elements.ts'
import type { BlockProps } from './plan.ts'
import type { DraftTheme } from './theme.ts'

export type BlockBuilder = (L: DraftTheme, props: BlockProps) => LayerSpec

const FEATURE_WIDTH = 380
const PRICING_PLAN_WIDTH = 360
/** The maximum width of texts in px, because longer lines are hard to read. */
const MAX_TEXT_WIDTH = 880
/** The average width of a character compared with the font size. */
const CHARACTER_WIDTH = 0.6

const hugColumn = (name: string, children: LayerSpec[], options = {}) =>
  column(name, children, { width: 'HUG', ...options })

/** Returns the larger of two text sizes if the longest word fits into the column with it, otherwise the smaller one. */
const largestFittingRole = (L: DraftTheme, words: readonly string[], width: number): TextRole => {
  const longest = Math.max(...words.map((each) => each.length))
  return longest * fontSizeOf(L, 'display') * CHARACTER_WIDTH <= width ? 'display' : 'title'
}

const centredText = (L: DraftTheme, role: TextRole, words: string, name: string, color?: string): LayerSpec =>
  text(L, role, words, { name, fill: true, align: 'CENTER', color })

const splitCells = (line: string) => line.split(/[,|]/).map((cell) => cell.trim())

export const WEB_BLOCK_BUILDERS: Readonly<Record<string, BlockBuilder>> = {
  nav: (L, props) =>
    row(
      'Nav',
      [
        text(L, 'heading', readText(props, 'brand', 'Brand'), { name: 'Brand', fill: true }),
        row(
          'Links',
          readList(props, 'links', ['Product', 'Pricing', 'About']).map((link) => text(L, 'label', link)),
          { gap: 4 * L.s, justify: 'MAX', wrap: true },
        ),
        button(L, readText(props, 'cta', 'Get started')),
      ],
      { gap: 4 * L.s, pad: [20, 120], align: 'CENTER', fill: L.p.background },
    ),

  hero(L, props) {
    const [eyebrow, second] = [readText(props, 'eyebrow'), readText(props, 'secondary')]
    const words = [
      ...(eyebrow ? [centredText(L, 'label', eyebrow, 'Eyebrow', L.p.primary)] : []),
      centredText(L, 'display', readText(props, 'title', 'A headline that says what this is'), 'Title'),
      centredText(L, 'body', readText(props, 'body', 'One or two sentences about it.'), 'Body', L.p.muted),
      row(
        'Buttons',
        [
          button(L, readText(props, 'primary', 'Get started')),
          ...(second ? [button(L, second, 'secondary')] : []),
        ],
        { gap: 2 * L.s, justify: 'CENTER', wrap: true, pad: [L.s, 0, 0, 0] },
      ),
    ]
    return section(
      L,
      'Hero',
      [
        column('Words', words, { width: MAX_TEXT_WIDTH, gap: 2 * L.s, align: 'CENTER' }),
        imagePlaceholder(L, readText(props, 'image', 'Image'), sectionContentWidth(L), 560, L.r),
      ],
      { gap: 7 * L.s, align: 'CENTER' },
    )
  },

  'logo-row': (L, props) =>
    section(
      L,
      'Logos',
      [
        centredText(L, 'small', readText(props, 'title', 'Trusted by teams everywhere'), 'Title'),
        row(
          'Logo row',
          readList(props, 'logos', ['Acme', 'Northwind', 'Globex', 'Initech']).map((logo) =>
            text(L, 'heading', logo, { color: L.p.muted }),
          ),
          { gap: 7 * L.s, justify: 'CENTER', align: 'CENTER', wrap: true },
        ),
      ],
      { pad: [48, 120], gap: 3 * L.s },
    ),

  'feature-grid'(L, props) {
    const details = readList(props, 'details', [], /;/)
    const intro = readText(props, 'body')
    const features = readList(props, 'features', ['Fast', 'Secure', 'Simple'])
    return section(L, 'Features', [
      text(L, 'title', readText(props, 'title', 'Features'), { name: 'Title', fill: true }),
      ...(intro ? [text(L, 'body', intro, { name: 'Body', fill: true, color: L.p.muted })] : []),
      row(
        'Feature grid',
        features.map((feature, i) =>
          column(
            feature,
            [
              rect('Icon', L.p.primary, 40, { width: 40, radius: L.r }),
              text(L, 'heading', feature, { name: 'Title', fill: true }),
              text(L, 'body', entryOr(details, i, 'A short sentence about this feature.'), {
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

  stats(L, props) {
    const values = readList(props, 'values', ['10k+', '99.9%', '24/7'])
    const labels = readList(props, 'labels')
    const gap = 10 * L.s
    const width = (sectionContentWidth(L) - gap * (values.length - 1)) / values.length
    const role = largestFittingRole(L, values, width)
    return section(L, 'Stats', [
      row(
        'Stat row',
        values.map((value, i) =>
          column(
            entryOr(labels, i, 'Stat'),
            [
              centredText(L, role, value, 'Value'),
              centredText(L, 'body', entryOr(labels, i), 'Label', L.p.muted),
            ],
            { gap: L.s },
          ),
        ),
        { gap, justify: 'CENTER' },
      ),
    ])
  },

  pricing(L, props) {
    const plans = readList(props, 'plans', ['Starter', 'Pro'])
    const prices = plans.map((_, i) => entryOr(readList(props, 'prices'), i, '$0'))
    const features = readList(props, 'features', ['Unlimited projects', 'Email support'])
    const cta = readText(props, 'cta', 'Choose plan')
    const role = largestFittingRole(L, prices, PRICING_PLAN_WIDTH - 8 * L.s)
    return section(L, 'Pricing', [
      centredText(L, 'title', readText(props, 'title', 'Pricing'), 'Title'),
      row(
        'Plans',
        plans.map((plan, i) =>
          column(
            plan,
            [
              text(L, 'heading', plan, { name: 'Plan', fill: true }),
              text(L, role, prices[i]!, { name: 'Price', fill: true }),
              ...features.map((feature) =>
                text(L, 'body', `✓ ${feature}`, { name: 'Feature', fill: true, color: L.p.muted }),
              ),
              button(L, cta, i === plans.length - 1 ? 'primary' : 'secondary', true),
            ],
            {
              gap: 2 * L.s,
              pad: 4 * L.s,
              fill: L.p.surface,
              radius: L.r,
              width: L.web ? PRICING_PLAN_WIDTH : 'FILL',
            },
          ),
        ),
        { gap: 3 * L.s, justify: 'CENTER', wrap: L.web },
      ),
    ])
  },

  testimonial: (L, props) =>
    section(
      L,
      'Testimonial',
      [
        column(
          'Quote',
          [
            centredText(L, 'title', `“${readText(props, 'quote', 'It changed how we work.')}”`, 'Words'),
            row(
              'Author',
              [
                rect('Avatar', L.p.placeholder, 48, { width: 48, radius: 24 }),
                hugColumn('Who', [
                  text(L, 'label', readText(props, 'author', 'Alex Morgan'), { name: 'Name' }),
                  text(L, 'small', readText(props, 'role', 'Customer'), { name: 'Role' }),
                ]),
              ],
              { gap: 1.5 * L.s, justify: 'CENTER', align: 'CENTER' },
            ),
          ],
          { width: MAX_TEXT_WIDTH, gap: 4 * L.s },
        ),
      ],
      { align: 'CENTER', fill: L.p.surface },
    ),

  faq(L, props) {
    const answers = readList(props, 'answers', [], /;/)
    const questions = readList(props, 'questions', ['How does it work?', 'Can I cancel anytime?'], /;/)
    return section(
      L,
      'FAQ',
      [
        text(L, 'title', readText(props, 'title', 'Frequently asked questions'), {
          name: 'Title',
          fill: true,
        }),
        ...questions.map((question, i) =>
          column(
            'Question',
            [
              text(L, 'heading', question, { name: 'Question', fill: true }),
              text(L, 'body', entryOr(answers, i, 'A short answer.'), {
                name: 'Answer',
                fill: true,
                color: L.p.muted,
              }),
            ],
            { gap: L.s, pad: [3 * L.s, 0] },
          ),
        ),
      ],
      { gap: L.s },
    )
  },

  cta(L, props) {
    const on = { fill: true, align: 'CENTER', color: L.p.onPrimary } as const
    const label = readText(props, 'cta', 'Get started')
    const words = [
      text(L, 'title', readText(props, 'title', 'Ready to start?'), { name: 'Title', ...on }),
      text(L, 'body', readText(props, 'body', 'It takes a minute.'), { name: 'Body', ...on }),
    ]
    const button = row(`${label} button`, [text(L, 'label', label, { name: 'Label', color: L.p.primary })], {
      pad: [14, 24],
      radius: L.r,
      fill: L.p.onPrimary,
      width: 'HUG',
    })
    return section(L, 'Call to action', [
      column('Band', [column('Words', words, { gap: L.s }), button], {
        pad: [8 * L.s, 10 * L.s],
        gap: 4 * L.s,
        align: 'CENTER',
        fill: L.p.primary,
        radius: 2 * L.r,
      }),
    ])
  },

  form: (L, props) =>
    formBlock(L, 'Form', {
      title: readText(props, 'title', 'Get in touch'),
      fields: readList(props, 'fields', ['Name', 'Email', 'Message']),
      placeholders: [],
      submit: readText(props, 'submit', 'Send'),
    }),

  table(L, props) {
    const columns = readList(props, 'columns', ['Name', 'Status', 'Date'])
    const rows = readList(props, 'rows', [], /;/).map(splitCells)
    const cell = (words: string, isHead: boolean) =>
      row(
        'Cell',
        [
          text(L, isHead ? 'label' : 'body', words, {
            name: 'Text',
            fill: true,
            color: isHead ? L.p.muted : L.p.text,
          }),
        ],
        { pad: [1.5 * L.s, 2 * L.s] },
      )
    const lines = rows.length > 0 ? rows : [columns.map(() => '—')]
    return section(L, 'Table', [
      text(L, 'title', readText(props, 'title', 'Overview'), { name: 'Title', fill: true }),
      column(
        'Table',
        [
          row(
            'Header row',
            columns.map((name) => cell(name, true)),
            { fill: L.p.surface },
          ),
          ...lines.map((cells) =>
            row(
              'Row',
              columns.map((_, i) => cell(cells[i] ?? '', false)),
              { stroke: L.p.border },
            ),
          ),
        ],
        { radius: L.r, stroke: L.p.border, clip: true },
      ),
    ])
  },

  footer: (L, props) =>
    section(
      L,
      'Footer',
      [
        rect('Divider', L.p.border, 1),
        box(
          'Links',
          'HORIZONTAL',
          [
            text(L, 'heading', readText(props, 'brand', 'Brand'), { name: 'Brand' }),
            row(
              'Link columns',
              readList(props, 'links', ['About', 'Careers', 'Privacy', 'Terms']).map((link) =>
                text(L, 'body', link, { color: L.p.muted }),
              ),
              { gap: 4 * L.s, justify: 'MAX', wrap: true },
            ),
          ],
          { gap: 8 * L.s },
        ),
        text(L, 'small', readText(props, 'legal', '© All rights reserved.'), { name: 'Legal', fill: true }),
      ],
      { pad: [0, 120, 48, 120] },
    ),
}
