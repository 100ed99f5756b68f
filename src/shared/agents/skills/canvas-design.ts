/*
 * Describes how an agent composes a single image, such as a poster or cover, as instructions in
 * one exported object that runs no code itself. The steps depend on their order: the idea decides
 * the format, the grid places the focal point, then type, colour and shapes follow, and elements
 * are taken away only after looking at a screenshot. Section 7 is a list of remedies for a result
 * that looks ordinary, to be used once there is something to look at. Text and shapes are kept
 * editable throughout, which the checklist asks for again at the end.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Proportions are given relative to the format, so they hold at any size. For the square of 1080,
 * a margin of 5 to 8 % is 54 to 86 px; for the cover of 1600 × 2400 the shorter side counts, which
 * gives 80 to 128 px. A type ratio of 1 : 6 puts a headline of at least 120 px beside details of
 * 20 px. The braces after tool names are literal text that shows the arguments. Within this
 * template literal, only a dollar sign directly before a brace would start an interpolation, and a
 * backtick would end the string.
 */
export const CANVAS_DESIGN: SkillDraft = {
  name: 'canvas-design',
  description:
    'Compose a single picture that is made to be looked at: a poster, cover, key visual or print, with an idea, one focal point and type as image. Use it for posters, covers, art and announcements, not for screens of an interface.',
  instructions: `A composed image has one idea that a stranger gets in three seconds. Everything that doesn't serve it goes.

## 1. Idea
- Write one sentence: what should somebody feel or know? Then one visual thought that carries it: a scale that is wrong on purpose, a letter that becomes an object, a shape that repeats until it breaks.
- If the sentence needs an "and", it is two posters.
- Say the idea to the owner in your answer, in that one sentence.

## 2. Format and grid
- Pick a real size: A3 at 1191 × 1684, a square of 1080, a cover of 1600 × 2400. Make one frame of it with create_nodes.
- Six or twelve columns and a margin of 5 to 8 % of the shorter side. set_properties {nodeIds, properties: {layoutGrids}} makes the grid visible while you work.
- Put the focal point off centre, on a crossing of the grid. Leave a third of the surface empty: that is what makes the rest loud.

## 3. Type is image
- Two sizes that are far apart (1 : 6 or more) beat four that are close.
- One family with two weights is enough. Tighten large letters (letterSpacing −2 to −4 %), open small capitals.
- Let a headline touch an edge, turn by 90° or run out of the frame when the idea wants it. Keep the facts (date, place, address) calm and readable.
- Text stays text, so that the owner can change it.

## 4. Colour and texture
- Three colours: a ground, a voice, an accent on less than a tenth of the surface.
- Depth comes from the document's own paints: gradients, noise and pattern fills, blend modes such as MULTIPLY and SCREEN. describe_schema {field: "Paint"} gives their exact shape.
- place_image {path, nodeId} fills a shape with a picture; crop hard, to the part that tells the story.

## 5. Shapes
- Build from editable parts: rectangles, ellipses with an arc, polygons, and SVG markup in create_nodes for curves.
- run_command unites and subtracts shapes; pathfinder {operation: "DIVIDE"} cuts them along each other, "MINUS_BACK" takes what lies behind.
- duplicate_nodes and update_nodes make rhythm: same shape, one property that changes step by step.

## 6. Look, then take away
- get_screenshot at full size, then with maxSize: 160. If the small one says nothing, the focal point is too weak.
- Remove one element. If nobody misses it, leave it out and try the next.
- Check edges: nothing almost touches, nothing almost lines up. Either it does or it clearly doesn't.
- export_nodes {nodeIds, format: "PDF"} for print and "PNG" with scale "2x" for screens, when the owner asks for files.

## 7. When it looks like a template
- Everything centred? Move the focal point to a third and hang the rest from one edge.
- Everything the same size? Double the largest element and halve the smallest.
- Nice, but nobody stops? Break one rule in one place: one letter turned, one colour that doesn't belong, one shape that leaves the frame.
- Too loud? Keep the loudest element and give its colour to nothing else.
- Offer a second version only when it rests on another idea. Three shades of the same layout are one design.
- Name the layers by what they are in the picture ("Moon", "Date"), so that the owner finds them.

## Checklist
- [ ] The idea fits into one sentence
- [ ] One focal point, visible at the size of a stamp
- [ ] At most three colours and two weights
- [ ] Text is live, shapes are editable, layers have names
- [ ] Facts are right and readable`,
}
