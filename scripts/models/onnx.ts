/** Writes the parts of the ONNX format that small graphs need. */

type Inside = Buffer | string | Inside[]
export type TensorData = Float32Array | BigInt64Array | Uint16Array
/**
 * An input or output of a graph: its name, dimensions and ONNX data type (1: 32-bit floats, the default; 7: 64-bit
 * integers).
 */
export type Value = [name: string, dims: (number | string)[], kind?: number]

function number(value: number | bigint): Buffer {
  const out: number[] = []
  for (let v = BigInt.asUintN(64, BigInt(value)); out.length === 0 || v > 0n; v >>= 7n)
    out.push(Number(v & 127n) | (v > 127n ? 128 : 0))
  return Buffer.from(out)
}
const int = (field: number, value: number) => Buffer.concat([number(field << 3), number(value)])

function flat(inside: Inside): Buffer[] {
  if (typeof inside === 'string') return [Buffer.from(inside)]
  return Buffer.isBuffer(inside) ? [inside] : inside.flatMap(flat)
}
function part(field: number, ...inside: Inside[]): Buffer {
  const bytes = Buffer.concat(flat(inside))
  return Buffer.concat([number((field << 3) | 2), number(bytes.length), bytes])
}

/** Returns the ONNX data type: 1 for 32-bit floats, 7 for 64-bit integers, 10 for 16-bit floats. */
const kindOf = (data: TensorData) =>
  data instanceof Float32Array ? 1 : data instanceof BigInt64Array ? 7 : 10

export const tensor = (name: string, dims: readonly number[], data: TensorData): Buffer =>
  part(
    5,
    dims.map((dim) => int(1, dim)),
    int(2, kindOf(data)),
    part(8, name),
    part(9, Buffer.from(data.buffer, data.byteOffset, data.byteLength)),
  )

export const floats = (name: string, ...values: number[]): Buffer =>
  tensor(name, values.length > 1 ? [values.length] : [], new Float32Array(values))

export const node = (
  operator: string,
  inputs: readonly string[],
  outputs: readonly string[],
  settings: Record<string, number | string | readonly number[]> = {},
): Buffer =>
  part(
    1,
    inputs.map((name) => part(1, name)),
    outputs.map((name) => part(2, name)),
    part(4, operator),
    Object.entries(settings).map(([name, value]) => {
      if (typeof value === 'string') return part(5, part(1, name), part(4, value), int(20, 3))
      if (typeof value === 'number') return part(5, part(1, name), int(3, value), int(20, 2))
      return part(
        5,
        part(1, name),
        value.map((each) => int(8, each)),
        int(20, 7),
      )
    }),
  )

const value = (field: number, [name, dims, kind = 1]: Value) =>
  part(
    field,
    part(1, name),
    part(
      2,
      part(
        1,
        int(1, kind),
        part(
          2,
          dims.map((dim) => part(1, typeof dim === 'string' ? part(2, dim) : int(1, dim))),
        ),
      ),
    ),
  )

export const graph = (
  inputs: readonly Value[],
  outputs: readonly Value[],
  nodes: readonly Buffer[],
  tensors: readonly Buffer[],
): Buffer =>
  Buffer.concat([
    int(1, 8),
    part(
      7,
      [...nodes],
      part(2, 'g'),
      [...tensors],
      inputs.map((input) => value(11, input)),
      outputs.map((output) => value(12, output)),
    ),
    part(8, int(2, 17)),
  ])
