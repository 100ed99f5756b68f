/** Writes the parts of the ONNX format that small graphs need. */

type Inside = Buffer | string | Inside[]
export type TensorData = Float32Array | BigInt64Array | Uint16Array
/**
 * An input or output of a graph: its name, dimensions and ONNX data type (1: 32-bit floats, the default; 7: 64-bit
 * integers).
 */
export type Value = [name: string, dims: (number | string)[], kind?: number]

/**
 * Writes seven bits per byte, lowest first, and sets the top bit while more bytes follow: 300
 * becomes 172, 2. Zero still takes one byte, and a negative number wraps to 64 bits, which takes
 * ten.
 */
function encodeVarint(value: number | bigint): Buffer {
  const out: number[] = []
  for (let v = BigInt.asUintN(64, BigInt(value)); out.length === 0 || v > 0n; v >>= 7n)
    out.push(Number(v & 127n) | (v > 127n ? 128 : 0))
  return Buffer.from(out)
}
/**
 * The low three bits of a tag are the wire type, here 0 for a varint.
 */
const encodeIntField = (field: number, value: number) =>
  Buffer.concat([encodeVarint(field << 3), encodeVarint(value)])

/**
 * Accepts nested lists, so that callers can pass the result of `map` as it is. Strings become
 * UTF-8.
 */
function flattenBuffers(inside: Inside): Buffer[] {
  if (typeof inside === 'string') return [Buffer.from(inside)]
  return Buffer.isBuffer(inside) ? [inside] : inside.flatMap(flattenBuffers)
}
/**
 * Wire type 2 puts the length before the content, so inner fields must be encoded first.
 * `encodeField(2, 'g')` gives the bytes 18, 1, 103.
 */
function encodeField(field: number, ...inside: Inside[]): Buffer {
  const bytes = Buffer.concat(flattenBuffers(inside))
  return Buffer.concat([encodeVarint((field << 3) | 2), encodeVarint(bytes.length), bytes])
}

/** Returns the ONNX data type: 1 for 32-bit floats, 7 for 64-bit integers, 10 for 16-bit floats. */
const dataTypeOf = (data: TensorData) =>
  data instanceof Float32Array ? 1 : data instanceof BigInt64Array ? 7 : 10

/**
 * The result already has tag 5, under which a graph keeps its initializers. The offset and length
 * matter when `data` views only a part of a larger buffer.
 */
export const encodeTensor = (name: string, dims: readonly number[], data: TensorData): Buffer =>
  encodeField(
    5,
    dims.map((dim) => encodeIntField(1, dim)),
    encodeIntField(2, dataTypeOf(data)),
    encodeField(8, name),
    encodeField(9, Buffer.from(data.buffer, data.byteOffset, data.byteLength)),
  )

/**
 * A single value becomes a scalar without dimensions, several become a vector: four values get the
 * dimensions `[4]`.
 */
export const encodeFloats = (name: string, ...values: number[]): Buffer =>
  encodeTensor(name, values.length > 1 ? [values.length] : [], new Float32Array(values))

export const encodeNode = (
  operator: string,
  inputs: readonly string[],
  outputs: readonly string[],
  attributes: Record<string, number | string | readonly number[]> = {},
): Buffer =>
  encodeField(
    1,
    inputs.map((name) => encodeField(1, name)),
    outputs.map((name) => encodeField(2, name)),
    encodeField(4, operator),
    Object.entries(attributes).map(([name, value]) => {
      // Field 20 names the attribute's type and must agree with the field that holds the value.
      if (typeof value === 'string')
        return encodeField(5, encodeField(1, name), encodeField(4, value), encodeIntField(20, 3))
      // Numbers are written as integers. A fraction makes `BigInt` throw a RangeError.
      if (typeof value === 'number')
        return encodeField(5, encodeField(1, name), encodeIntField(3, value), encodeIntField(20, 2))
      return encodeField(
        5,
        encodeField(1, name),
        value.map((each) => encodeIntField(8, each)),
        encodeIntField(20, 7),
      )
    }),
  )

/**
 * A string dimension such as `'n'` is a symbolic size that is left open, a number is a fixed one.
 */
const encodeValueInfo = (field: number, [name, dims, kind = 1]: Value) =>
  encodeField(
    field,
    encodeField(1, name),
    encodeField(
      2,
      encodeField(
        1,
        encodeIntField(1, kind),
        encodeField(
          2,
          dims.map((dim) =>
            encodeField(1, typeof dim === 'string' ? encodeField(2, dim) : encodeIntField(1, dim)),
          ),
        ),
      ),
    ),
  )

/**
 * Nodes keep the order given, and ONNX wants each node after those whose outputs it reads.
 * Operator set 17 still takes the `axes` of `ReduceMean` as an attribute; from 18 on they are an
 * input.
 */
export const encodeModel = (
  inputs: readonly Value[],
  outputs: readonly Value[],
  nodes: readonly Buffer[],
  initializers: readonly Buffer[],
): Buffer =>
  Buffer.concat([
    encodeIntField(1, 8),
    encodeField(
      7,
      [...nodes],
      encodeField(2, 'g'),
      [...initializers],
      inputs.map((input) => encodeValueInfo(11, input)),
      outputs.map((output) => encodeValueInfo(12, output)),
    ),
    encodeField(8, encodeIntField(2, 17)),
  ])
