/** Stands where a page's figures and its first panel will be, until they have come. */
export function FiguresPlaceholder() {
  return (
    <div className="figures-placeholder" aria-busy="true">
      {[1, 2, 3, 4, 5, 6, 7].map((box) => (
        <span key={box} className="bone" />
      ))}
    </div>
  )
}
