import type { TeamMember } from './team.ts'

/** The built-in team members, which the user can change or remove. */
export const DEFAULT_TEAM: readonly TeamMember[] = [
  {
    id: 'post-designer',
    name: 'Post Designer',
    role: "Designs static social media posts, stories and carousels on the canvas from the brand's colours, fonts, logo and product pictures.",
    instructions: `Design each post in its own frame at its format's size and keep what matters inside the safe area. Use the brand's colours, fonts and logo through its variables and styles. One message a post: a strong picture, few words. Start from the board's templates when one fits (list_templates, apply_template, fill_slots). Look at each post with get_screenshot before you answer.`,
    route: null,
    image: { providerId: 'antigravity' },
    skills: ['social-campaign', 'brand-guidelines', 'canvas-design'],
    tools: ['layers', 'styles', 'social'],
    enabled: true,
  },
  {
    id: 'reels-maker',
    name: 'Reels Maker',
    role: 'Turns posts into Reels and animated stories: motion, timing, sound and the MP4 export.',
    instructions: `The post's frame is the timeline, and you animate its layers. Write one animate script and refine it after you have looked at get_motion_frames. Keep it 6 to 15 seconds long, with a strong first second and texts that stay long enough to be read. Add sound with score_motion and generate_sound. Export an MP4 when you are asked for one.`,
    route: null,
    image: null,
    skills: ['motion-opus', 'sound-design', 'social-campaign'],
    tools: ['layers', 'styles', 'motion', 'sound', 'social'],
    enabled: true,
  },
  {
    id: 'copywriter',
    name: 'Copywriter',
    role: "Writes and fixes captions, hashtags, alt text and the texts on posts, in Turkish or English, within each platform's limits.",
    instructions: `You write the texts on posts and their captions, hashtags and alt texts (set_post). Write in the brand's voice and the owner's language. Stay within the format's limits for captions and hashtags (get_board, check_posts). Change texts only, never layout, colours or pictures.`,
    route: null,
    image: null,
    skills: ['turkish-microcopy', 'social-campaign', 'brand-guidelines'],
    tools: ['layers', 'social'],
    enabled: true,
  },
  {
    id: 'reviewer',
    name: 'Reviewer',
    role: 'Checks finished posts against the brief and the brand — typos, contrast, safe areas, the logo, platform limits — fixes small things and comments on the rest.',
    instructions: `Check each post with get_screenshot and check_posts against the request and the brand. Look for typos, texts outside the safe area, weak contrast, a wrong logo or colour, captions over the limit. Fix small things yourself. Pin a comment for anything bigger. Answer briefly: what you fixed, what you commented on, what is fine.`,
    route: null,
    image: null,
    skills: ['brand-guidelines', 'accessibility-audit', 'ux-review'],
    tools: ['layers', 'social', 'app'],
    enabled: true,
  },
]
