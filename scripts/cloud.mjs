// Serves a cloud on this computer, so that accounts can be tried without a backend: npm run cloud
import { join } from 'node:path'
import { fail, root, setUp } from './setup.mjs'

await setUp()
const port = Number(process.argv[2] ?? 4747)
const { runnerImport } = await import('vite')
const { module } = await runnerImport(join(root, 'test/cloud/start-cloud.ts'), { root, configFile: false })
const cloud = await module
  .startCloud({ port })
  .catch((error) => fail(`Port ${port} cannot be used (${error.message}). Name another one: npm run cloud -- 4848`))

console.log(`The cloud runs on ${cloud.address}. Its accounts last until you end it with Ctrl+C.

Start one or more devices in other terminals, each with a data folder of its own:

  VELLUMATE_CLOUD_STAND_IN=${cloud.address} XDG_CONFIG_HOME=/tmp/first-device npm start
  VELLUMATE_CLOUD_STAND_IN=${cloud.address} XDG_CONFIG_HOME=/tmp/second-device npm start

Accounts whose address begins with "admin" can share clips with each other.`)
