import { useHighlightedCode } from './highlighted-code.ts'
import { CARD_CODE_LENGTH } from './highlighting.ts'
