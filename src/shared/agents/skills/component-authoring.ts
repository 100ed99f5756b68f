/*
 * Tells an agent how to turn repeated parts of a design into components, as text in a constant
 * that has no behaviour of its own. The path goes from comparing existing uses, through anatomy,
 * variants and states, to a stress test, and only then to replacing the old copies. The stress
 * test loops: what breaks there returns to step 2, a reference by number that has to follow if the
 * sections are renumbered. Replacing comes after the test so that faults don't spread to the
 * screens along with the instances.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Variables are bound before variants are made because duplicates carry the bindings along; bound
 * later, each variant would need the same work again. The limit on variants follows from
 * multiplication: two properties with three values each make 9 variants, a third makes 27, and an
 * icon that is there or not, built as a variant, would double that to 54. Hence optional parts and
 * texts become properties. Part names must match across variants, or a switch loses the texts. The
 * test frame is temporary and deleted at the end, while copies with an unexplained difference are
 * kept and listed.
 */
export const COMPONENT_AUTHORING: SkillDraft = {
  name: 'component-authoring',
  description:
    'Make components that hold up in use: clear anatomy, few variants, names that code can share, and layouts that survive long texts. Use it when the request asks for a component, variants, states or a tidy set of parts.',
  instructions: `A component is worth its upkeep when it appears three times or carries a rule. Everything else is a frame.

## 1. Look at the uses
- get_design_context on every place where the thing appears. List what is the same (that is the component), what changes (properties) and what only looks different by accident (repair it).
- Read the system with get_variable_defs {all: true}. A component that brings its own colours breaks the next theme.

## 2. Anatomy
- One root frame with auto layout; padding and spacing on the root, not on spacer layers. create_nodes {nodes: [{type: "FRAME", layoutMode: "HORIZONTAL", padding, itemSpacing, children}]}.
- Name parts by their role: "Label", "Icon", "Supporting text". The same part has the same name in every variant, or texts get lost when somebody switches.
- Text hugs or fills; nothing has a fixed width that a translation could break.
- Bind colours, radii and spacing with bind_variable before you make variants: bindings are copied along.

## 3. Make it one
- run_command {command: "object.create-component", nodeIds}. list_commands {query: "variant"} shows what belongs to sets of variants.
- Variants are for what changes the shape or the meaning: "Size", "State", "Kind". Three values each are plenty; the number of variants is their product.
- What is merely there or not there, and every text, is a property and no variant.
- Name values as code would: State = Default, Hover, Pressed, Focused, Disabled.

## 4. States
- Build Default until it is right, then derive the others with duplicate_nodes and change as little as possible.
- Hover changes tone, Pressed goes further the same way, Focused shows a ring that doesn't move the layout, Disabled keeps readable text.
- Error and loading are states too, where people can meet them.

## 5. Stress it
- Put instances into a test frame: a label of one letter, one of sixty, no icon, a narrow parent, the dark mode.
- get_screenshot of that frame. What overflows, is cut or jumps goes back to step 2.
- Delete the test frame with delete_nodes when you are done.

## 6. Replace the copies
- Put instances where the old copies stand, with their texts, and look at each screen afterwards.
- Never delete a copy whose difference you can't explain. List it for the owner.

## 7. Keep it small
- Before you add a property, ask who will set it, and how they would do without it. Two people who need it once are no reason.
- Parts that are useful by themselves (a badge, an avatar) become components of their own, and stand as instances within the larger one.
- An empty slot for content beats five variants with different content.
- A change to a component reaches every instance. Say how many there are, and look at three of them before and after.
- Write one sentence as its description: what it is for, and when to take another one. People read it when they pick.
- Names of variants and properties are an agreement with the code: get_code_connect_map shows whether it is connected, and a renamed property breaks that.

## Checklist
- [ ] The root has auto layout, and no text has a fixed width
- [ ] Parts have the same names in all variants
- [ ] Values come from variables
- [ ] States that people can meet are there
- [ ] It holds with long and short texts, and in every mode`,
}
