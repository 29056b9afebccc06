import { Component, type ReactNode } from 'react'
import { Button, Notice, useText } from '../kit/index.ts'

interface PageBoundaryProps {
  readonly children: ReactNode
}

/** A fault in one page takes down that page only: the sidebar stays, and so does the way back to the till. */
export class PageBoundary extends Component<PageBoundaryProps, { readonly failure?: unknown }> {
  override state: { readonly failure?: unknown } = {}

  static getDerivedStateFromError(failure: unknown) {
    return { failure }
  }

  override render(): ReactNode {
    if (this.state.failure === undefined) return this.props.children
    return <PageFailed failure={this.state.failure} onRetry={() => this.setState({ failure: undefined })} />
  }
}

function PageFailed({ failure, onRetry }: { failure: unknown; onRetry: () => void }) {
  const { l } = useText()
  return (
    <div className="page">
      <Notice message={failure} />
      <div>
        <Button look="primary" onClick={onRetry}>
          {l('Try again', 'Ongera ugerageze')}
        </Button>
      </div>
    </div>
  )
}
