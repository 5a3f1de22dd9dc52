import { systemTools, type Tools } from './processes.ts'

const asked = new WeakMap<Tools, Map<string, Promise<boolean>>>()

/** Whether a tool answers well; asked once for each run of the program. */
function succeeds(tools: Tools, file: string, argument: string, limit: number): Promise<boolean> {
  const answers = asked.get(tools) ?? new Map<string, Promise<boolean>>()
  asked.set(tools, answers)
  const question = `${file} ${argument}`
  const answer = answers.get(question) ?? tools.run(file, [argument], { limit }).then(({ ok }) => ok)
  answers.set(question, answer)
  return answer
}

/** Whether a media tool is there and runs. */
export const hasTool = (name: string, tools: Tools = systemTools) => succeeds(tools, name, '-version', 2000)

/** Whether a clipboard tool is there: run to see, it would wait for its input. */
export const hasLinuxTool = (name: string, tools: Tools) => succeeds(tools, 'which', name, 1500)
