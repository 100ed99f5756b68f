/*
 * Holds the built-in shaders as data: effects that resample a layer's image, and fills that
 * compute colours from the position alone. Each preset pairs shader code with the parameters that
 * the code reads as `p1`, `p2` and so on. A preset is looked up by its key, then its parameters
 * and a document's assignments are flattened into plain numbers. Those numbers carry no ids, so
 * their meaning depends on the order of `params`.
 */
import type { Color, ComponentPropAssignment } from '../schema/index.ts'

/** A parameter of a shader that users can set. Documents refer to it by its id, which must never change. */
export interface ShaderParam {
  /**
   * Ties three things together: the `p1` style name in the shader code, the `localID` of an
   * assignment, and this entry. Changing it breaks the code and stored values alike.
   */
  readonly id: number
  readonly name: string
  readonly type: 'toggle' | 'color' | 'choice' | 'number'
  readonly options?: readonly string[]
  /**
   * Values outside `min` and `max` are clamped when they are read. A bound that is left out leaves
   * that side open.
   */
  readonly min?: number
  readonly max?: number
  /**
   * Not applied when values are read, so a stored value between two steps is kept.
   */
  readonly step?: number
  readonly unit?: string
  /** Default value. For a toggle it is 0 or 1, for a choice the index of the option. */
  readonly initial: number | Color
}

export interface ShaderPreset {
  /** Identifies the shader in documents. */
  readonly key: string
  readonly name: string
  readonly params: readonly ShaderParam[]
  /**
   * Body of the shader's function `half4 main(float2 p)`, with `p` in layer units. It can use `size`, `time` in
   * seconds, `pointer`, and its parameters as `p1`, `p2` and so on, by their ids. Shaders for effects can also use
   * `content`, the layer's image.
   */
  readonly code: string
  /** Whether the shader's output changes with time or the pointer's position. */
  readonly moves: boolean
}

/**
 * The step follows from the range: 0 to 40 gives steps of 1, while 0 to 4 gives 0.01. A range of
 * exactly 20 still gets the fine step. Without a unit, the property is left out altogether.
 */
const numberParam = (
  id: number,
  name: string,
  initial: number,
  min: number,
  max: number,
  unit?: string,
): ShaderParam => ({
  id,
  name,
  type: 'number',
  min,
  max,
  step: max - min > 20 ? 1 : 0.01,
  initial,
  ...(unit ? { unit } : {}),
})
const colorParam = (id: number, name: string, r: number, g: number, b: number, a = 1): ShaderParam => ({
  id,
  name,
  type: 'color',
  initial: { r, g, b, a },
})

/**
 * Ripple treats a negative `pointer.x` as no pointer and uses the centre; its minimum radius
 * avoids dividing by zero there. Halftone rotates with `turn * p` and back with `cell * turn`,
 * which works because a rotation's transpose is its inverse. Its dot radius grows with the square
 * root of darkness, so the dot's area follows darkness. Pixels samples cell centres: with size 8,
 * position 13 reads from 12.
 */
export const SHADER_EFFECTS: readonly ShaderPreset[] = [
  {
    key: 'ripple',
    name: 'Ripple',
    moves: true,
    params: [
      numberParam(1, 'Strength', 6, 0, 40, 'px'),
      numberParam(2, 'Length', 40, 4, 200, 'px'),
      numberParam(3, 'Speed', 1, 0, 4),
    ],
    code: `
      float2 d = p - (pointer.x < 0.0 ? size * 0.5 : pointer);
      float r = max(length(d), 0.001);
      return content.eval(p + d / r * sin(r / p2 * 6.2831853 - time * p3 * 4.0) * p1);`,
  },
  {
    key: 'halftone',
    name: 'Halftone',
    moves: false,
    params: [
      numberParam(1, 'Dot size', 8, 2, 60, 'px'),
      numberParam(2, 'Angle', 45, 0, 180, '°'),
      colorParam(3, 'Ink', 0, 0, 0),
    ],
    code: `
      float a = radians(p2);
      float2x2 turn = float2x2(cos(a), sin(a), -sin(a), cos(a));
      float2 cell = (floor(turn * p / p1) + 0.5) * p1;
      half4 c = content.eval(cell * turn);
      float dark = (1.0 - dot(float3(c.rgb), float3(0.2126, 0.7152, 0.0722))) * c.a;
      if (dark < 0.004) return half4(0);
      float dot1 = 1.0 - smoothstep(-0.7, 0.7, length(turn * p - cell) - sqrt(dark) * p1 * 0.7);
      return half4(half3(p3.rgb), 1.0) * half(dot1 * p3.a);`,
  },
  {
    key: 'pixels',
    name: 'Pixels',
    moves: false,
    params: [numberParam(1, 'Size', 8, 2, 100, 'px')],
    code: 'return content.eval((floor(p / p1) + 0.5) * p1);',
  },
  {
    key: 'color-split',
    name: 'Color split',
    moves: false,
    params: [numberParam(1, 'Distance', 4, 0, 60, 'px'), numberParam(2, 'Angle', 0, 0, 360, '°')],
    code: `
      float2 d = float2(cos(radians(p2)), sin(radians(p2))) * p1;
      half4 a = content.eval(p - d);
      half4 b = content.eval(p);
      half4 c = content.eval(p + d);
      return half4(a.r, b.g, c.b, max(a.a, max(b.a, c.a)));`,
  },
  {
    key: 'scan-lines',
    name: 'Scan lines',
    moves: false,
    params: [numberParam(1, 'Spacing', 4, 2, 40, 'px'), numberParam(2, 'Strength', 0.4, 0, 1)],
    code: 'return content.eval(p) * half(1.0 - p2 * step(0.5, fract(p.y / p1)));',
  },
]

/**
 * These return colours multiplied by alpha. Dots multiplies before mixing, so its transparent
 * white ground doesn't tint the dots' edges; spacing 16 and size 0.3 give a radius of 2.4. Mesh
 * divides by the sum of its weights to get an average, and keeps `size` at 1 or more to avoid
 * dividing by zero. Clouds also needs a `noise` input that it can sample, and adds five layers of
 * it, each half as strong as the one before.
 */
export const SHADER_FILLS: readonly ShaderPreset[] = [
  {
    key: 'waves',
    name: 'Waves',
    moves: true,
    params: [
      colorParam(1, 'First', 0.1, 0.3, 0.9),
      colorParam(2, 'Second', 0.6, 0.85, 1),
      numberParam(3, 'Length', 80, 4, 400, 'px'),
      numberParam(4, 'Speed', 1, 0, 4),
    ],
    code: `
      float w = sin(p.y / p3 * 6.2831853 + sin(p.x / p3 * 3.0 + time * p4) * 1.5);
      float4 c = mix(p1, p2, 0.5 + 0.5 * w);
      return half4(half3(c.rgb * c.a), half(c.a));`,
  },
  {
    key: 'mesh',
    name: 'Mesh',
    moves: true,
    params: [
      colorParam(1, 'First', 0.98, 0.55, 0.4),
      colorParam(2, 'Second', 0.55, 0.4, 0.95),
      colorParam(3, 'Third', 0.35, 0.75, 0.95),
      numberParam(4, 'Speed', 0.5, 0, 4),
    ],
    code: `
      float2 u = p / max(size, float2(1.0));
      float t = time * p4;
      float a = exp(-4.0 * dot(u - float2(0.25 + 0.1 * sin(t), 0.3), u - float2(0.25 + 0.1 * sin(t), 0.3)));
      float b = exp(-4.0 * dot(u - float2(0.8, 0.4 + 0.1 * cos(t)), u - float2(0.8, 0.4 + 0.1 * cos(t))));
      float d = exp(-4.0 * dot(u - float2(0.5, 0.95), u - float2(0.5, 0.95)));
      float4 c = (p1 * a + p2 * b + p3 * d) / (a + b + d);
      return half4(half3(c.rgb * c.a), half(c.a));`,
  },
  {
    key: 'dots',
    name: 'Dots',
    moves: false,
    params: [
      colorParam(1, 'Dots', 0, 0, 0),
      colorParam(2, 'Ground', 1, 1, 1, 0),
      numberParam(3, 'Spacing', 16, 2, 200, 'px'),
      numberParam(4, 'Size', 0.3, 0, 1),
    ],
    code: `
      float d = length(mod(p, p3) - p3 * 0.5) - p3 * 0.5 * p4;
      float4 c = mix(float4(p1.rgb * p1.a, p1.a), float4(p2.rgb * p2.a, p2.a), smoothstep(-0.6, 0.6, d));
      return half4(c);`,
  },
  {
    key: 'clouds',
    name: 'Clouds',
    moves: true,
    params: [
      colorParam(1, 'Sky', 0.35, 0.6, 0.95),
      colorParam(2, 'Clouds', 1, 1, 1),
      numberParam(3, 'Size', 160, 10, 800, 'px'),
      numberParam(4, 'Speed', 0.3, 0, 4),
    ],
    code: `
      float2 q = p / p3 + float2(time * p4 * 0.2, 0.0);
      float v = 0.0;
      float s = 0.5;
      for (int i = 0; i < 5; i++) {
        v += s * noise.eval(q * 8.0).r;
        q = q * 2.03 + 17.0;
        s *= 0.5;
      }
      float4 c = mix(p1, p2, smoothstep(0.4, 0.65, v));
      return half4(half3(c.rgb * c.a), half(c.a));`,
  },
]

/**
 * Effects are searched first, so a key used in both lists would hide the fill. An unknown or
 * missing key gives undefined.
 */
export const findShaderPreset = (key: string | undefined): ShaderPreset | undefined =>
  SHADER_EFFECTS.find((s) => s.key === key) ?? SHADER_FILLS.find((s) => s.key === key)

/**
 * Returns the values of a shader's parameters as a list of numbers: four for each colour, and one for each other
 * parameter.
 */
export function shaderParamValues(
  preset: ShaderPreset,
  assignments: readonly ComponentPropAssignment[] | undefined,
): number[] {
  // Waves, for example, yields 4 + 4 + 1 + 1 = 10 numbers, whether or not anything is assigned.
  return preset.params.flatMap((param) => {
    // Only ids with session 0 can match a preset's parameter. If several assignments match, the
    // first wins.
    const given = assignments?.find((a) => a.defID?.sessionID === 0 && a.defID.localID === param.id)
    // `??` keeps an assigned 0 or false, which `||` would replace with the default.
    const value =
      given?.varValue?.value?.colorValue ??
      given?.value?.floatValue ??
      given?.value?.boolValue ??
      param.initial
    if (typeof value === 'object') return [value.r, value.g, value.b, value.a ?? 1]
    // Turns booleans into 0 or 1. Numbers are then clamped, so a ripple strength of 55 becomes 40,
    // and a value that isn't finite falls back to the default.
    const one = Number(value)
    return [
      Number.isFinite(one)
        ? Math.min(param.max ?? one, Math.max(param.min ?? one, one))
        : Number(param.initial),
    ]
  })
}
