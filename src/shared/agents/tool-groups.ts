const names = (text: string) => text.trim().split(/\s+/)

/** By these a team member's tools are limited. A tool of none of them, as those that read, is everybody's. */
export const TOOL_GROUPS = [
  {
    id: 'layers',
    label: 'Layers and pictures',
    tools:
      names(`create_nodes update_nodes place_image delete_nodes duplicate_nodes reparent_nodes set_auto_layout
      set_properties run_command pathfinder create_responsive_variant export_nodes
      capture_web_design`),
  },
  {
    id: 'styles',
    label: 'Variables and styles',
    tools:
      names(`bind_variable apply_variable create_variable_collection edit_variable_collection create_variable
      set_variable_value edit_variable set_variable_mode apply_style create_paint_style create_text_style
      create_effect_style create_grid_style`),
  },
  {
    id: 'prototype',
    label: 'Prototype',
    tools: names(`add_interaction update_interaction remove_interaction set_flow_starting_point
      remove_flow_starting_point set_prototype_settings`),
  },
  {
    id: 'motion',
    label: 'Motion',
    tools: names(`set_keyframes remove_keyframes set_timeline add_animation edit_animation remove_animations
      apply_animation_style save_animation_style detach_animation_style animate export_animation`),
  },
  { id: 'sound', label: 'Sound', tools: names('add_audio edit_audio generate_sound score_motion') },
  {
    id: 'social',
    label: 'Social posts',
    tools:
      names(`new_post apply_template fill_slots set_post resize_post set_campaign check_posts save_as_template
      export_posts`),
  },
  {
    id: 'app',
    label: 'Comments, versions and files',
    tools:
      names(`add_comment reply_comment edit_comment resolve_comment delete_comment save_version restore_version
      swap_library set_library_enabled accept_library_updates insert_library_component publish_library create_file
      file_action share_file set_dev_status run_plugin set_app_setting create_skill update_skill remove_skill
      install_skill`),
  },
] as const satisfies readonly { id: string; label: string; tools: readonly string[] }[]

export type ToolGroupId = (typeof TOOL_GROUPS)[number]['id']
export const TOOL_GROUP_IDS: readonly ToolGroupId[] = TOOL_GROUPS.map(({ id }) => id)
