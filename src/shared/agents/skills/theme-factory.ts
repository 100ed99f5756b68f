/*
 * Explains how to build themes in two layers of variables: primitives hold raw colours, and roles
 * point at them with one alias for each mode. Layers are bound to roles only, so switching the
 * mode of a frame changes what its layers show without touching them. This fixes the order, since
 * an alias needs the id of an existing primitive and a binding needs the role. Looking at a copy
 * in each mode comes last and shows which layers kept a fixed colour.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * Suppose text/primary points at grey/900 in Light and grey/50 in Dark: a layer bound to the role
 * follows the switch, while one bound to grey/900 would stay dark on a dark ground. That is why
 * primitives get no scopes that pickers show. The quotes around duplicate_mode and rename_mode
 * matter beyond style, because the skills test takes unquoted lowercase words with underscores for
 * tools, and these two are values of an argument. A duplicated mode starts with a value for each
 * role, so only the differences need setting.
 */
export const THEME_FACTORY: SkillDraft = {
  name: 'theme-factory',
  description:
    'Build themes that switch: light and dark, or one per brand, from variables with modes that every layer follows. Use it when the request asks for dark mode, a second theme, theming or colours that change in one place.',
  instructions: `A theme is a set of decisions with names, not a second copy of the screens. Layers follow names; modes say what a name means.

## 1. Take stock
- get_variable_defs {all: true} lists collections, modes and styles. Extend what is there; a second collection beside a good one splits the system.
- get_design_context on the screens shows which colours, radii and spacings they use. Group values that play the same part, even where they differ by a shade.
- Ten to twenty-five roles carry most products. If you count more, some of them are one.

## 2. Primitives
- create_variable_collection {name: "Primitives", modes: ["Value"]}.
- One ramp for each hue, named by hue and step: "blue/500", "grey/50". create_variable {collectionId, type: "COLOR", name, value}.
- Primitives are raw material. Give them no scopes that pickers show, and bind no layer to them.

## 3. Roles
- create_variable_collection {name: "Theme", modes: ["Light", "Dark"]}, or a mode for each brand.
- Name by use: "surface/page", "surface/raised", "text/primary", "text/muted", "border/default", "accent/fill", "accent/on-fill", "state/danger".
- Each mode points at a primitive: values {"Light": {alias: id}, "Dark": {alias: id}}.
- Scope roles to where they belong: TEXT_FILL_COLOR for text, so that nobody picks a border for a headline.
- A further mode starts as a copy: edit_variable_collection {collectionId, action: "duplicate_mode", mode: "Light"}, then "rename_mode", then set_variable_value for what differs.

## 4. Dark is not inverted
- Surfaces get lighter as they rise; shadows hardly show, so use tone and a thin border.
- Pure black and pure white tire the eye: go for 8 to 12 % and 90 to 95 % lightness.
- Saturated accents glow on dark ground: take a step that is lighter and calmer.
- Pictures and logos need a look of their own on both grounds.

## 5. Bind
- bind_variable {nodeIds, field: "fills[0]", variableId} for every layer of the theme, all layers of one role in one call. Strokes, effects, cornerRadius and itemSpacing follow the same way.
- Work on components before their instances: one binding then counts everywhere.
- A colour that fits no role is either a mistake or a role that is missing. Decide, and say which.

## 6. Show it
- duplicate_nodes the main screen and set_variable_mode {nodeIds, collectionId, mode: "Dark"} on the copy. Set modes on frames, not on each layer.
- For a prototype with a switch: add_interaction on the toggle with a "SET_VARIABLE_MODE" action.
- get_screenshot of each mode. Look for text that sank into its ground, borders that vanished and icons that kept a fixed colour.
- Text needs a contrast of 4.5 : 1 in every mode, large text and icons 3 : 1. The skill accessibility-audit says how to check; frontend-design helps when the palette itself is weak.

## 7. Bring others along
- Describe each role in a few words (edit_variable {variableId, description}), so that people pick by meaning.
- Old fixed colours creep back with pasted layers: look for them once more before you finish.

## Checklist
- [ ] Every themed layer follows a role, none a primitive or a fixed colour
- [ ] Each role has a value in every mode
- [ ] Both modes were looked at side by side
- [ ] Text is readable in each of them
- [ ] The answer lists the roles and what stayed unbound`,
}
