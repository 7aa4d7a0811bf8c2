import { Component, type ReactNode, useEffect, useRef } from "react";
import { Button } from "./button.tsx";

interface FailureNetProps {
  children: ReactNode;
  /** Stands where they stood once one of them has thrown. */
  instead: (showAgain: () => void) => ReactNode;
  /** What they show. With something else they are drawn again, whatever happened before. */
  shown?: string;
  onShownAgain?: () => void;
}

interface FailureNetState {
  hasFailed: boolean;
}

/** Whatever a page throws while it is drawn leaves the whole page white, unless a net is around it. */
export class FailureNet extends Component<FailureNetProps, FailureNetState> {
  override state: FailureNetState = { hasFailed: false };

  static getDerivedStateFromError = (): FailureNetState => ({ hasFailed: true });

  readonly #showAgain = () => this.setState({ hasFailed: false });

  override componentDidUpdate(previous: FailureNetProps, { hasFailed }: FailureNetState): void {
    if (!hasFailed) return;
    if (!this.state.hasFailed) this.props.onShownAgain?.();
    else if (previous.shown !== this.props.shown) this.#showAgain();
  }

  override render(): ReactNode {
    return this.state.hasFailed ? this.props.instead(this.#showAgain) : this.props.children;
  }
}

function FailedView({ hidden, onShowAgain }: { hidden: boolean; onShowAgain: () => void }) {
  const button = useRef<HTMLButtonElement>(null);
  // The keys went with the view, or with this button's predecessor if the view has failed again.
  useEffect(() => {
    if (document.activeElement === document.body) button.current?.focus();
  }, []);
  return (
    <div hidden={hidden} role="alert" className="m-auto p-6 text-center text-sm">
      <p className="mb-4 text-muted-foreground">
        This view stopped working. Dictation goes on. If the view doesn't come back, restart Tovrin.
      </p>
      <Button ref={button} size="sm" onClick={onShowAgain}>
        Show it again
      </Button>
    </div>
  );
}

type ViewNetProps = Omit<FailureNetProps, "instead"> & { hidden?: boolean };

/** Keeps a failure inside one view, and all around it in use. */
export function ViewNet({ hidden = false, ...settings }: ViewNetProps) {
  return (
    <FailureNet
      {...settings}
      instead={(showAgain) => <FailedView hidden={hidden} onShowAgain={showAgain} />}
    />
  );
}
