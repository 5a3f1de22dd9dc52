import { formatSasCode } from '../../packages/shared/device-linking.ts'
import './comparison-code.css'

/** The code that has to be the same on two screens. It is compared by eye: copying it would defeat that. */
export const ComparisonCode = ({ code }: { code: string | null }) => (
  <output className="comparison-code">{formatSasCode(code ?? '')}</output>
)
