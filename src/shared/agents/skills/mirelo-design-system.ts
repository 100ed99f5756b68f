/*
 * Directs work inside a file that already has variables, styles and components, so that new or
 * changed layers refer to these instead of holding values of their own. Taking stock comes before
 * building, because a token or component can only be chosen once it is known. Values then go
 * through bindings and elements through instances, and checks in each mode reveal what was left
 * unbound. What the system lacks ends up in the report, and extending a component waits for the
 * owner's consent.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Rounding is the one change of look that is allowed, and it has to be reported with both numbers:
 * 20 px moved to a step of 24 px is a change of 4 px that the owner can then judge. A new variable
 * needs a value that appears three times and a name of its own, so a value seen twice still goes
 * to the nearest step. The description uses a typographic apostrophe, since a straight one would
 * end the single-quoted string. The dev-handoff instructions point here by name.
 */
export const MIRELO_DESIGN_SYSTEM: SkillDraft = {
  name: 'mirelo-design-system',
  description:
    'Work inside the file’s own design system: its variables, styles, components and libraries in place of fixed values and copies. Use it when a file has a system, when a design is to be tokenized, or when new screens must match the old ones.',
  instructions: `A system is a promise: the same thing looks the same everywhere and changes in one place. Keep it, also where a fixed value would be quicker.

## 1. Take stock
- get_variable_defs {all: true}: collections, modes, variables, styles.
- get_libraries: which libraries are on, and whether updates are there. set_library_enabled turns one on that the owner names; accept_library_updates only when they ask for it.
- get_metadata of a finished screen shows how the team names and nests layers. Do it their way.
- Read two or three good screens with get_design_context before you build one.

## 2. Every value through a token
- Colours: bind_variable {nodeIds, field: "fills[0]", variableId}. Take the variable whose name says the use ("text/muted"), not the one whose value happens to fit.
- Spacing, radius and sizes: field "itemSpacing", "cornerRadius", "width".
- Text: apply_style {nodeIds, slot: "text", styleId}. Effects and grids have their slots too.
- No token fits? Take the nearest step and report it: "20 px became space/5 (24 px)". Make a new one with create_variable only when the value appears three times and has a name of its own.

## 3. Every element through an instance
- Search before you draw: insert_library_component for what libraries have, duplicate_nodes for an instance that stands in the file.
- Set an instance up by its properties (variant, text, visibility) with update_nodes. Don't detach it, and don't lay a rectangle over what disturbs you.
- Something is missing in the component? Say so. The skill component-authoring says how to extend it, once the owner agrees.

## 4. Tokenize an existing design
- Work from the outside in: page, sections, components, single layers.
- Collect equal values in get_design_context, map each to a token, and bind all layers of one mapping in a single call.
- Use reparent_nodes to bring stray layers into the frame that they belong to, so that layout tokens can hold.
- Change no look on the way. Rounding is the one exception, and it goes into your report.
- Fields that no property covers are written with set_properties; describe_schema gives their shape.

## 5. Verify
- get_design_context on the result: search for fixed colours and odd numbers that are left.
- set_variable_mode on a duplicate for each mode, then get_screenshot. What stays bright in the dark isn't bound.
- Compare with a neighbouring screen at the same scale: margins, headline and first row should sit alike.

## 6. Report
- Three lists: what uses the system now, what was rounded and by how much, what the system lacks.

## 7. When the system is in the way
- A component almost fits: look for a property or a slot before you ask for a new variant.
- Two components do the same: use the one that more screens use, and name the other in your report.
- A variable has the right value and the wrong name: it will change for reasons that aren't yours. Leave it.
- The file has no system at all: build the screen with the values that it repeats, and offer to make variables of them afterwards.
- The request wants something that the system forbids: do it in one place, marked by its name, and say what it would take to make it a rule.

## Checklist
- [ ] No fixed colour where a variable exists
- [ ] No copy where a component exists
- [ ] Nothing was detached
- [ ] Each mode was looked at
- [ ] Gaps of the system are named, not hidden`,
}
