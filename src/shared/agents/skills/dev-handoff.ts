/*
 * Guides an agent through readying existing frames for developers while their look stays as it is.
 * The steps go from reading names, values and components, through tidying and listing what is
 * missing, to notes and export settings, and only then to a saved version and the ready status.
 * The order matters because that status tells developers to start, so gaps and open questions have
 * to be written down by then. The object is plain data that reaches its users through
 * DEFAULT_SKILLS.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Work that would change the design is passed on: a fixed value beside a variable is only listed
 * here, and mirelo-design-system repairs it if the owner agrees. An error state that nobody drew
 * is likewise written down instead of invented. Both skills named in the text are looked up by the
 * skills test, as are the tools, so renaming one of them means changing these instructions too.
 * Set_dev_status comes after save_version so that the agreed state is kept before developers begin
 * to work from it.
 */
export const DEV_HANDOFF: SkillDraft = {
  name: 'dev-handoff',
  description:
    'Get frames ready for developers without redesigning them: names, structure, missing states, notes, export settings, then the status that tells them to start. Use it when the request speaks of handoff, developers or Dev Mode.',
  instructions: `Developers should find every answer in the file. You change names, notes, export settings and status. How it looks stays as it is, unless the owner asks for more.

## 1. Audit
- get_metadata for names and nesting, get_design_context for values, variables and components.
- Note what a developer would stumble over: "Frame 427", groups where a layout should be, fixed values beside variables, a copy that was once a component, hidden leftovers.

## 2. Tidy what can't be seen
- update_nodes {updates: [{nodeId, name}]}: names by role, the same for the same thing. "Header / Search", not "Rectangle 12".
- delete_nodes only for layers that are hidden, empty and used by no interaction. When in doubt they stay, and go into your report.
- Values beside a variable and copies beside a component: list them. The skill mirelo-design-system repairs them, when the owner wants that.

## 3. Look for what is missing
Go through each screen and ask:
- States: hover, focus, pressed, disabled, loading, empty, error
- Content: no entry, one, a thousand; a name of sixty letters; a missing picture
- Sizes: the narrowest and the widest, and what happens between them
- Ways: where back leads, what a cancelled step keeps
Write down what isn't drawn. Don't invent it. A missing part may be one for component-authoring.

## 4. Annotate
- set_properties writes annotations on layers; describe_schema {field: "annotations"} gives their shape.
- Note what can't be measured: "sticks to the top after 80 px", "cuts after two lines", "sorts by date, newest on top".
- Motion: get_motion tells duration, delay and easing. Write them as numbers.
- One note per rule, on the layer that it is about. What Dev Mode shows by itself needs none.

## 5. Assets
- Icons as SVG, photos as JPG or PNG at 1x and 2x: set_properties {nodeIds, properties: {exportSettings}}.
- Name files as the code does, in lowercase with hyphens.
- export_nodes {nodeIds, useNodeSettings: true} tries it out.

## 6. Hand over
- save_version {title: "Handoff: checkout"} keeps the state that was agreed on.
- set_dev_status {nodeIds, status: "READY_FOR_DEV", description} on the frames that are ready, and on no others. "COMPLETED" belongs to the developers; null takes a status away.
- add_comment on the main frame with a summary: what is included, what is open, who decides.

## 7. Answer before they ask
- What is the source of each number, and what shows while it loads?
- Which texts come from a service, and how long may they get?
- What is cut, what wraps and what scrolls when the window is small?
- Which parts exist in the code already? get_code_connect_map tells; name them in the notes, so that nobody builds them twice.
- What happens on a double click, without a connection, after coming back a day later?
- Answers that stand in the file become notes on their layers. The others become a list in your comment, each with a proposal, so that a "yes" is enough to go on.

## Checklist
- [ ] The look is unchanged
- [ ] Names say what things are
- [ ] Behaviour and limits are noted on their layers
- [ ] Assets have export settings
- [ ] Only finished frames are marked ready
- [ ] Open questions stand in one comment`,
}
