/** The product's sign; the same drawing as the program's icon. */
export function Logo({ size = 28 }: { size?: number }) {
  return (
    <svg width={size} height={size} viewBox="24 24 464 464" aria-hidden="true" focusable="false" className="logo">
      <rect x="24" y="24" width="464" height="464" rx="120" fill="#0A0A0A" />
      <path d="M126 150h86l88 212h-74c-14 0-22-6-27-18z" fill="#C6F432" />
      <path d="M386 150h-72l-66 158 22 54h30c14 0 22-6 27-18z" fill="#C6F432" opacity=".62" />
    </svg>
  )
}
