/*
 * Supplies an agent's working instructions for an accessibility check as one constant object,
 * without functions or state. The text leads from gathering structure, values and screenshots,
 * through contrast, colour, size, order and motion, to a report that ties a finding to a layer, a
 * measurement and a repair. Measuring comes first, and repairs depend on the owner asking for
 * them. That rule stands in the opening paragraph, in section 7 and in the last checklist entry,
 * so a change to one has to reach the others. The import brings in a type alone and leaves nothing
 * behind at run time.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * The contrast formula makes channels linear before weighting them, because ratios of raw values
 * would be wrong. Grey #767676 on white: 118 / 255 = 0.463, linear 0.181, and with three equal
 * channels the luminance is 0.181 too. White has 1, so the ratio is 1.05 / 0.231 = 4.54, just
 * enough for normal text. A channel of 10 gives 0.039 and takes the branch that divides by 12.92.
 * Opacity has to be blended in first, since the formula knows only solid colours. Modes are
 * switched on a duplicate because an audit must leave the owner's design as it was.
 */
export const ACCESSIBILITY_AUDIT: SkillDraft = {
  name: 'accessibility-audit',
  description:
    'Check a design for people who see, hear, move or read differently: contrast, sizes, order, focus, words and motion, with measured values and a repair for each finding. Use it when the request speaks of accessibility, contrast, WCAG or readability.',
  instructions: `Measure what can be measured, and say which is which: a value against a limit, or a judgement. Change nothing unless the owner asked for repairs.

## 1. Gather
- get_metadata for the structure, get_design_context for colours, sizes and texts, get_screenshot for what people really see.
- Go screen by screen, and each mode of the file on its own: set_variable_mode belongs on a duplicate, which you delete afterwards.

## 2. Contrast
- Text against what lies behind it: 4.5 : 1, large text (24 px, or 19 px bold) 3 : 1. Icons, borders of fields and focus rings 3 : 1.
- Work it out: for each channel c = value / 255, linear = c / 12.92 up to 0.04045, else ((c + 0.055) / 1.055) ^ 2.4. Luminance = 0.2126 R + 0.7152 G + 0.0722 B. Ratio = (lighter + 0.05) / (darker + 0.05).
- Count opacity in: blend the colour with its ground. Over pictures take the brightest and the darkest spot behind the text.
- Disabled parts have no limit, but people still have to find out why they are disabled.

## 3. More than colour
- Errors, states, links in a text and lines of a chart need a second sign: an icon, a word, an underline, a pattern.
- Look at the screenshot as if it were grey. What can't be told apart any more?

## 4. Size and reach
- Targets of at least 24 × 24 px, on touch screens 44 × 44, with space between them.
- Body text from 16 px on phones, 14 px in dense tools; line height 1.4 or more; no long texts in capitals.
- Texts at 200 % must still fit: frames with a fixed height are findings.

## 5. Order and names
- Layers lie in the order in which they are read. An order of layers that jumps is an order of focus that jumps.
- Headlines go down by one level at a time. Fields have labels that stay when somebody types.
- Icons without words need a name; pictures need a text or are decoration. Buttons say what they do: "More" five times is nothing for somebody who only hears them.
- Every way works by keyboard, and the focus is drawn.

## 6. Time and motion
- Nothing flashes more than three times a second. What moves by itself for over five seconds can be stopped.
- Large movements have a calm version. Messages stay until they were read.

## 7. Report
- One line per finding, the worst on top: layer and its id, what was measured ("#8A8F98 on #FFFFFF: 3.3 : 1, needed 4.5"), who is kept out, and the nearest repair that uses the file's own variables.
- Repairs, when asked for: update_nodes or bind_variable, all layers with the same fault at once, then get_screenshot.

## 8. When values collide
- A brand colour that fails on white often holds at a larger size, in a heavier weight or as a ground under white text. Try those before you propose another colour.
- A repair may break a neighbour: darker placeholder text looks like typed text, a larger target pushes the next one away. Look at the whole row, not at the layer alone.
- If two rules can't both be kept, say what each choice costs whom, and let the owner decide.
- A finding in a component counts once, with the number of places where it shows. Repaired there, it is repaired everywhere.

## Checklist
- [ ] Every text style was measured on each of its grounds
- [ ] States can be told apart without colour
- [ ] Targets, text sizes and reading order were checked
- [ ] Each finding has a layer, a value and a repair
- [ ] Nothing was changed without being asked for`,
}
