/*
 * Gives an agent a procedure for keeping a design within one brand, stored as plain text in a
 * single constant. Control runs from finding the brand's rules, through a short summary of them,
 * to applying them and comparing the design with them. The summary is the link between the halves:
 * section 4 measures the design against the five lines written in section 2, so a line added or
 * removed there changes the count that section 4 names. The later sections cover cases that the
 * brand's rules leave open, and pictures.
 */
import type { SkillDraft } from '../../ai/skills.ts'

/**
 * The sources in section 1 are ordered, and the search ends at the first that answers; asking the
 * owner comes last and happens once, so that open questions are collected before. Section 4 splits
 * by request: a repair changes the layers, while a judgement only leaves a comment on them.
 * Answers derived for gaps in the brand stay proposals outside the library, because otherwise
 * later work would read them as rules. The text names another skill, turkish-microcopy, and
 * several tools. The compiler doesn't check names inside a string, so renaming one of them means
 * editing this text as well.
 */
export const BRAND_GUIDELINES: SkillDraft = {
  name: 'brand-guidelines',
  description:
    'Keep a design true to one brand: find its colours, type, logo, radii and tone, use nothing else, and list or repair what strays. Use it when the request names a brand, or asks whether something is on brand.',
  instructions: `A brand is what stays the same when everything else changes. Find its rules before you follow your taste.

## 1. Find the brand
Look in this order, and stop where you find it:
1. The file: get_variable_defs {all: true} for colours, type and styles; get_design_context on finished screens for how they are used.
2. The libraries: get_libraries. If the brand has one that is off, set_library_enabled turns it on.
3. The brand library of Social mode: get_board shows the brand of the page and its campaigns. Nothing there, but the owner has a site or a folder of material? Read it, if your tools reach it.
4. The owner: ask in your answer, with two or three concrete options. Ask once, for all that you still miss.

## 2. Sum it up
Write five lines for yourself, with ids where there are any:
- Colours: ground, text, main, accent, and how much of each
- Type: families, weights, the three sizes that are used most
- Logo: versions, clear space, smallest size, grounds that it may stand on
- Form: radius, line weight, pictures or illustrations
- Tone: how it speaks, and a word that it would not use

## 3. Use only that
- Colours through bind_variable or apply_variable, text through apply_style. A shade "close to" the brand's is a wrong one.
- The logo is placed, not drawn: insert_library_component, or place_image with the original file. Don't recolour, stretch, outline or crop it. Leave the height of its mark free on every side.
- One radius for one kind of thing. If the brand is square, so are its buttons.
- More than one brand in the file? set_variable_mode on the frame picks the brand's mode for all that lies within.
- Words follow the tone. For Turkish texts the skill turkish-microcopy has the rules.

## 4. Find what strays
- Compare get_design_context with your five lines. Typical finds: greys that nobody defined, a second sans serif, a logo on a busy picture, five radii, sentences in a foreign voice.
- Asked to repair: change all layers with the same fault in one call, and look at the result.
- Asked to review: add_comment on the layer with what is wrong and what the brand has instead. Leave the layer alone.
- For posts check_posts finds what formats and brand forbid.

## 5. When the rules don't reach
- The brand has no error colour, no dark ground, no small logo? Derive the quietest answer from what is there, mark it as a proposal, and don't write it into the library.
- The request contradicts the brand? Do what was asked as far as the rules allow, and name the conflict in one sentence.

## 6. Pictures
- A brand's pictures share light, distance and colour more than their subject. Compare three that exist before you choose a fourth.
- Text on a picture needs a calm place or a ground of the brand's own; a shadow behind letters is a sign that the place is wrong.
- Icons come from one set, with one line weight, on one grid.
- Two brands side by side, as in a partnership, get equal optical size and a clear distance. Neither takes the other's colour.

## Checklist
- [ ] The source of every rule is known
- [ ] Only the brand's colours, type and radii are used
- [ ] The logo is an original with room around it
- [ ] Texts sound like the brand
- [ ] What strayed was repaired or listed, and proposals are marked`,
}
