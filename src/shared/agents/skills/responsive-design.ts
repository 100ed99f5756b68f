/*
 * Describes how to derive a phone or tablet version from an existing screen. One tool call makes
 * the copy and lays it out in a single column, and what follows is repair of that copy. The source
 * stays untouched, which also makes the closing comparison possible: both frames stand side by
 * side to show whether something people need got lost.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Two columns of cards work out at 390 wide: padding of 16 on both sides leaves 358, a gap of 12
 * leaves 346, and each card gets 173, below the limit of 180. The height isn't carried over,
 * because one column grows longer than the source and a fixed height would cut it off.
 */
export const RESPONSIVE_SKILL: SkillDraft = {
  name: 'responsive-design',
  description:
    'Make the phone or tablet version of a screen: a copy beside it, in one column, with sizes, buttons and pictures that fit the hand. Use it when the request speaks of mobile, tablet, responsive, breakpoints or a narrow version.',
  instructions: `The narrow version is a new frame beside the old one. The screen that you start from never changes.

## 1. Read the source
- get_design_context for layout, texts and pictures, get_screenshot for what people see. Note what the screen is for: that stays on top.

## 2. Know the target
- Phone: 390 wide. Tablet: 834 wide.
- The source's height is only a start: the copy hugs its content from top to bottom.

## 3. Make the copy
- create_responsive_variant {nodeId, width: 390} puts a copy beside the source and lays it out as one column. Everything after this is repair, with update_nodes and set_auto_layout.
- Outer padding 16 to 24, gaps 12 to 24, one column.
- Navigation becomes the logo with a menu icon, or one short row. Decoration that stands there twice goes.
- Rows of cards become a list. Cards of at most 180 in width may stay in two columns that wrap.
- Buttons are at least 44 high; the primary one may fill the width.
- Pictures fill the width and keep their proportions.
- Colours, fonts, variables, styles and instances stay what they are.

## 4. Set the type
At 390 wide:
- Display and hero 32 to 40, h1 28 to 32, h2 22 to 24, h3 18 to 20, body 15 to 17, captions 12 to 13.
- Line heights about 1.2 times the size for headings, 1.4 to 1.5 times for body.
- Texts wrap: textAutoResize "HEIGHT" with layoutSizingHorizontal "FILL".

## 5. Look and repair
- get_screenshot of the new frame. Look for layers wider than the frame, text that is too large, and spacing that collapsed.
- Read the longest texts again: a word that breaks in the middle wants a smaller size, not a narrower margin.
- Then compare both frames side by side: nothing that people need may be missing.

## Checklist
- [ ] The source frame is untouched
- [ ] Nothing is wider than the frame, and nothing is cut off
- [ ] Each target is at least 44 high
- [ ] Type follows the scale, and texts wrap
- [ ] Variables, styles and instances are still there`,
}
