import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { InferenceSession, Tensor } from 'onnxruntime-node'
import type { RunGate } from './run-gate.ts'
import { WordPieces } from './word-pieces.ts'

const MOST_PIECES = 512

/** Turns a text into the direction of its meaning: texts that mean the same point the same way. */
export interface SentenceModel {
  embed(text: string): Promise<Float32Array>
}

/** Reads a sentence-embedding model from a folder; nothing is fetched. */
export async function loadSentenceModel(folder: string, gate: RunGate): Promise<SentenceModel> {
  const pieces = new WordPieces(readFileSync(join(folder, 'vocab.txt'), 'utf8'))
  const session = await gate.run(() =>
    InferenceSession.create(join(folder, 'onnx', 'model_quantized.onnx'), {
      // One thread: the others are for the shelf.
      intraOpNumThreads: 1,
      interOpNumThreads: 1,
      logSeverityLevel: 3,
    }),
  )

  return {
    async embed(text) {
      const ids = pieces.encode(text, MOST_PIECES)
      const tensor = (values: BigInt64Array) => new Tensor('int64', values, [1, ids.length])
      const inputs: Record<string, ReturnType<typeof tensor>> = {
        input_ids: tensor(BigInt64Array.from(ids, BigInt)),
        attention_mask: tensor(new BigInt64Array(ids.length).fill(1n)),
        token_type_ids: tensor(new BigInt64Array(ids.length)),
      }
      const asked = Object.fromEntries(session.inputNames.map((name) => [name, inputs[name]!]))
      const outputs = await gate.run(() => session.run(asked))
      return meanDirection(outputs[session.outputNames[0]!]!.data as Float32Array, ids.length)
    },
  }
}

/** The average over all pieces of a text, brought to length 1. */
function meanDirection(states: Float32Array, count: number): Float32Array {
  const mean = new Float32Array(states.length / count)
  for (let at = 0; at < states.length; at++) mean[at % mean.length]! += states[at]!
  const length = Math.hypot(...mean) || 1
  return mean.map((value) => value / length)
}
