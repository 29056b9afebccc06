/*
 * Shows the fixed visual parts of the kit: icons, colour swatches, the brand mark at several
 * widths and the look of a business. It holds no state, and everything is drawn from lists. Icons
 * come from the kit's own `iconNames`, so they follow that list, while the colours are named by
 * hand here.
 */
import { BackgroundField, BrandMark, BrandPreview, Icon } from '../kit/index.ts'
import { iconNames } from '../kit/widgets/Icon.tsx'
import { Sample } from './Sample.tsx'

export function Icons() {
  // Each name is a CSS custom property without its dashes: 'ink-2' is painted as `var(--ink-2)`. A
  // name the stylesheet doesn't define leaves the swatch transparent, with no error.
  const colours = ['page', 'surface', 'sunken', 'line', 'control-line', 'ink', 'ink-2', 'ink-3', 'primary']
  // Joined with `colours` into one list whose names serve as React keys, so a name may stand in
  // just one of the two.
  const states = ['good', 'good-soft', 'warn', 'warn-soft', 'danger', 'danger-soft', 'info', 'info-soft']
  return (
    <div className="samples one">
      <Sample name="Icons" code="<Icon name=&quot;check&quot; />">
        <ul className="icon-list">
          {iconNames.map((name) => (
            <li key={name}>
              <Icon name={name} size={20} />
              {name}
            </li>
          ))}
        </ul>
      </Sample>
      <Sample name="Colours" code="var(--ink-2)">
        <ul className="icon-list">
          {[...colours, ...states].map((name) => (
            <li key={name}>
              <i style={{ background: `var(--${name})` }} />
              {name}
            </li>
          ))}
        </ul>
      </Sample>
      <Sample name="Brand mark" code="<BrandMark className=&quot;…&quot; />">
        <div className="row marks">
          {[16, 24, 40, 72].map((size) => (
            <span key={size} style={{ width: size }}>
              <BrandMark />
            </span>
          ))}
          <span className="on-dark">
            <BrandMark />
          </span>
        </div>
      </Sample>
      <Sample name="The business's look" code="<BackgroundField value onChange />  <BrandPreview name look />">
        <div className="fields">
          <BackgroundField value="warm" onChange={() => {}} />
          <BrandPreview name="Corner Café" look={{ primaryColor: '#167466', secondaryColor: '#0F172A' }} />
        </div>
      </Sample>
    </div>
  )
}
