/*
 * Tells an agent how to design a screen from its task instead of from habit. The list of what the
 * screen must say, ordered by weight in the first step, drives the rest: direction, structure,
 * hierarchy and wording answer to it, and the look at the screenshot tests the result against it.
 * Building comes before judging, and repairs go through layout settings so that the nested frames
 * stay intact. The rescues near the end are looked up by symptom and need no order.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Step 6 refers back to step 1 by its number, so inserting or moving a section means correcting
 * that reference as well. The spacing ranges don't overlap, which lets distance alone show the
 * level: 8 px can only lie inside a part, 16 px between parts and 32 px between regions. The
 * narrow test runs on a duplicate and sets the sizing to FIXED along with the width of 390, so the
 * original keeps its size. The theme-factory instructions mention this skill by name, so the name
 * has to match there.
 */
export const FRONTEND_DESIGN: SkillDraft = {
  name: 'frontend-design',
  description:
    'Design screens with a point of view: structure from the task, a clear hierarchy, real content and a look that belongs to this product. Use it for new pages, apps, dashboards and forms, or when a screen works but looks like every other one.',
  instructions: `A good screen answers one question at a glance: what can I do here? Decide that before you draw.

## 1. Understand
- Name the person, the task and the moment: "a shop owner, between two customers, wants to know if today is going well".
- get_selection and get_metadata show what exists; get_variable_defs {all: true} what the file's system offers. Use it.
- List what the screen must say in order of weight. The top of the list gets the size, the rest gets out of its way.

## 2. Choose a direction
- Two or three adjectives that could not describe a competitor: "quiet, precise, warm". Each later choice answers to them.
- Pick one thing that people will remember: an unusual type size, a shape of its own, a colour where others are grey. One is enough.
- Avoid what comes to mind by itself: centred hero with two buttons, three equal cards, a purple gradient, everything rounded and shadowed alike.

## 3. Structure
- Build whole screens as nested frames in one create_nodes call: regions, then rows, then parts, each with layoutMode, padding and itemSpacing.
- Spacing tells what belongs together: 4 to 8 px inside a part, 12 to 16 between parts, 32 to 64 between regions.
- Align to few edges. Two left edges on a phone, three or four on a desktop.
- Widths: texts of 45 to 75 characters a line; forms in one column.

## 4. Hierarchy
- Three levels of text carry a screen. Change size or weight or colour between them, rarely all at once.
- One primary button in a view. What deletes or costs money doesn't look like it.
- Grey is for what may be skipped. If everything is grey, nothing is.

## 5. Real content
- Write the actual words: names of different lengths, amounts with decimals, a date from last year. No filler text.
- Buttons say what happens ("Send invoice"), empty states say how to begin, errors say what to do.
- Draw the states people meet: empty, loading, one entry, very many, an error.

## 6. Look and repair
- get_screenshot of the whole, then of the densest part. Squint: does the order of weight from step 1 still hold?
- Repair with update_nodes and set_auto_layout rather than by moving single layers.
- Narrow the frame to 390 px in a duplicate (duplicate_nodes, update_nodes {updates: [{nodeId, layoutSizingHorizontal: "FIXED", width: 390}]}) and see what breaks.
- Remove a line, a border or a shadow. Most screens are better for it.

## 7. Common rescues
- A page feels empty: make the main element larger before you add another one.
- A page feels crowded: join what is used together, and move what is rare behind one more step.
- A table tires the eye: align numbers to the right, drop every second line, and let one column carry the weight.
- A form looks long: group by what people think of together, ask for less, and show what can be skipped.
- A dashboard says nothing: put the answer above the chart ("12 % more than last week"), and the chart below as its proof.
- A dark screen looks flat: lighten raised surfaces instead of adding shadows.
- Two designs are possible: build the braver one, and describe the other in a sentence.

## Checklist
- [ ] The task is clear within a glance
- [ ] One memorable choice, and it fits the product
- [ ] Auto layout everywhere, spacing from the system
- [ ] Words are real, states are drawn
- [ ] It holds on a narrow screen`,
}
