import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/**
 * Writes a sentence-embedding model with the parts and the 8-bit weights of the real one, but of any size and with
 * random weights. Texts that share words still come out alike, since their embeddings average over the same words.
 */
interface SentenceModelShape {
  /** Whole words, and "##" pieces that continue one. */
  words: readonly string[]
  hidden: number
  layers: number
  heads: number
  inner: number
  positions: number
}

/** The shape of all-MiniLM-L6-v2. */
export const REAL_SHAPE = { hidden: 384, layers: 6, heads: 12, inner: 1536, positions: 512 }
export const REAL_VOCABULARY_SIZE = 30_522
/** What one embedding holds is fixed; the rest of a test's model is as small as it can be. */
export const TINY_SHAPE = { hidden: 384, layers: 1, heads: 2, inner: 8, positions: 512 }

export const SPECIAL_TOKENS = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', '[MASK]']

// Protocol buffers, as far as a model file needs them: numbers, texts and nested messages.
const varint = (value: number): number[] =>
  value < 128 ? [value] : [(value % 128) | 128, ...varint(Math.floor(value / 128))]
const wholeNumber = (field: number, value: number) => Buffer.from([...varint(field * 8), ...varint(value)])
const decimal = (field: number, value: number) => {
  const bytes = Buffer.alloc(4)
  bytes.writeFloatLE(value)
  return Buffer.concat([Buffer.from(varint(field * 8 + 5)), bytes])
}
const message = (field: number, ...parts: readonly (Buffer | string)[]) => {
  const body = Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part) : part)))
  return Buffer.concat([Buffer.from([...varint(field * 8 + 2), ...varint(body.length)]), body])
}

const FLOAT = 1
const UINT8 = 2
const INT64 = 7
const TENSOR_TYPES = new Map<unknown, number>([
  [Float32Array, FLOAT],
  [Uint8Array, UINT8],
  [BigInt64Array, INT64],
])

type Attribute = number | readonly number[]

function attribute(name: string, value: Attribute): Buffer {
  if (Array.isArray(value))
    return message(5, message(1, name), ...value.map((entry) => wholeNumber(8, entry)), wholeNumber(20, 7))
  const number = value as number
  return Number.isInteger(number)
    ? message(5, message(1, name), wholeNumber(3, number), wholeNumber(20, 2))
    : message(5, message(1, name), decimal(2, number), wholeNumber(20, 1))
}

/** Collects the nodes and weights of a model in the order in which they are computed. */
class Graph {
  private readonly parts: Buffer[] = []
  private names = 0
  private seed = 7

  private name = () => `t${++this.names}`

  /** Adds one operation and answers the names of its results. */
  many(
    operation: string,
    inputs: readonly string[],
    results: number,
    attributes: Record<string, Attribute> = {},
  ): string[] {
    const outputs = Array.from({ length: results }, this.name)
    this.parts.push(
      message(
        1,
        ...inputs.map((input) => message(1, input)),
        ...outputs.map((output) => message(2, output)),
        message(4, operation),
        ...Object.entries(attributes).map(([name, value]) => attribute(name, value)),
      ),
    )
    return outputs
  }

  add(operation: string, inputs: readonly string[], attributes?: Record<string, Attribute>): string {
    return this.many(operation, inputs, 1, attributes)[0]!
  }

  tensor(shape: readonly number[], values: Float32Array | Uint8Array | BigInt64Array): string {
    const name = this.name()
    const bytes = Buffer.from(values.buffer, values.byteOffset, values.byteLength)
    this.parts.push(
      message(
        5,
        ...shape.map((side) => wholeNumber(1, side)),
        wholeNumber(2, TENSOR_TYPES.get(values.constructor)!),
        message(8, name),
        message(9, bytes),
      ),
    )
    return name
  }

  number = (value: number) => this.tensor([], Float32Array.of(value))
  indices = (...values: number[]) => this.tensor([values.length], BigInt64Array.from(values, BigInt))

  /** Weights spread evenly over -1 to 1; the same every time. */
  private weights(count: number): Uint8Array {
    const bytes = new Uint8Array(count)
    for (let at = 0; at < count; at++) {
      this.seed = (this.seed * 1_103_515_245 + 12_345) % 2_147_483_648
      bytes[at] = this.seed >>> 16
    }
    return bytes
  }

  /** A table of rows to look up, kept in 8 bits. */
  table(rows: number, hidden: number, indices: string, size: number): string {
    const stored = this.tensor([rows, hidden], this.weights(rows * hidden))
    const found = this.add('Gather', [stored, indices])
    return this.add('DequantizeLinear', [found, this.number(size / 128), this.tensor([], Uint8Array.of(128))])
  }

  /** A dense layer with 8-bit weights, whose input is brought to 8 bits on the way. */
  dense(input: string, from: number, to: number): string {
    const [bytes, scale, zero] = this.many('DynamicQuantizeLinear', [input], 3)
    const weights = this.tensor([from, to], this.weights(from * to))
    const product = this.add('MatMulInteger', [bytes!, weights, zero!, this.tensor([], Uint8Array.of(128))])
    const weightScale = this.number(1 / 128 / Math.sqrt(from))
    const scaled = this.add('Mul', [this.add('Cast', [product], { to: FLOAT }), this.add('Mul', [scale!, weightScale])])
    return this.add('Add', [scaled, this.tensor([to], new Float32Array(to))])
  }

  normalise(input: string, hidden: number): string {
    const ones = this.tensor([hidden], new Float32Array(hidden).fill(1))
    return this.add('LayerNormalization', [input, ones, this.tensor([hidden], new Float32Array(hidden))], {
      epsilon: 1e-12,
    })
  }

  /** The finished file. */
  file(inputs: readonly string[], output: string, result: string): Buffer {
    this.parts.push(message(1, message(1, result), message(2, output), message(4, 'Identity')))
    const port = (field: number, name: string, type: number, sides: readonly string[]) => {
      const shape = message(2, ...sides.map((side) => message(1, message(2, side))))
      return message(field, message(1, name), message(2, message(1, wholeNumber(1, type), shape)))
    }
    const ports = [
      ...inputs.map((name) => port(11, name, INT64, ['batch', 'sequence'])),
      port(12, output, FLOAT, ['batch', 'sequence', 'hidden']),
    ]
    const operations = message(8, message(1, ''), wholeNumber(2, 17))
    return Buffer.concat([wholeNumber(1, 8), operations, message(7, ...this.parts, message(2, 'sentence'), ...ports)])
  }
}

function sentenceModel({ words, hidden, layers, heads, inner, positions }: SentenceModelShape): Buffer {
  const graph = new Graph()
  const [ids, mask, types] = ['input_ids', 'attention_mask', 'token_type_ids']
  const length = graph.add('Gather', [graph.add('Shape', [ids]), graph.tensor([], BigInt64Array.of(1n))])
  const range = graph.add('Range', [
    graph.tensor([], BigInt64Array.of(0n)),
    length,
    graph.tensor([], BigInt64Array.of(1n)),
  ])
  const embedded = [
    graph.table(words.length + SPECIAL_TOKENS.length, hidden, ids, 1),
    graph.table(positions, hidden, range, 0.05),
    graph.table(2, hidden, types, 0.05),
  ].reduce((sum, part) => graph.add('Add', [sum, part]))

  const seen = graph.add('Cast', [graph.add('Unsqueeze', [mask, graph.indices(1, 2)])], { to: FLOAT })
  const hiding = graph.add('Mul', [graph.add('Sub', [graph.number(1), seen]), graph.number(-10_000)])
  const heading = graph.indices(0, 0, heads, hidden / heads)

  let state = graph.normalise(embedded, hidden)
  for (let layer = 0; layer < layers; layer++) {
    const split = (axes: readonly number[]) =>
      graph.add('Transpose', [graph.add('Reshape', [graph.dense(state, hidden, hidden), heading])], { perm: axes })
    const [query, key, value] = [split([0, 2, 1, 3]), split([0, 2, 3, 1]), split([0, 2, 1, 3])]
    const likeness = graph.add('Div', [graph.add('MatMul', [query, key]), graph.number(Math.sqrt(hidden / heads))])
    const attention = graph.add('Softmax', [graph.add('Add', [likeness, hiding])], { axis: 3 })
    const mixed = graph.add('Transpose', [graph.add('MatMul', [attention, value])], { perm: [0, 2, 1, 3] })
    const joined = graph.add('Reshape', [mixed, graph.indices(0, 0, hidden)])
    state = graph.normalise(graph.add('Add', [graph.dense(joined, hidden, hidden), state]), hidden)

    const wide = graph.dense(state, hidden, inner)
    const bent = graph.add('Erf', [graph.add('Div', [wide, graph.number(Math.SQRT2)])])
    const active = graph.add('Mul', [
      graph.add('Mul', [wide, graph.add('Add', [bent, graph.number(1)])]),
      graph.number(0.5),
    ])
    state = graph.normalise(graph.add('Add', [graph.dense(active, inner, hidden), state]), hidden)
  }
  return graph.file([ids, mask, types], 'last_hidden_state', state)
}

/** Writes the model's files into a folder, named and laid out like the real ones. */
export function writeSentenceModel(folder: string, shape: SentenceModelShape): void {
  mkdirSync(join(folder, 'onnx'), { recursive: true })
  writeFileSync(join(folder, 'vocab.txt'), `${[...SPECIAL_TOKENS, ...shape.words].join('\n')}\n`)
  writeFileSync(join(folder, 'onnx/model_quantized.onnx'), sentenceModel(shape))
}
