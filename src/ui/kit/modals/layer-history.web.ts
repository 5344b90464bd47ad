/** A history entry: its screen, and the number of layers open above that. */
interface HistoryPosition {
  readonly screen: unknown;
  readonly depth: number;
}

/**
 * Makes the browser's back button close the topmost layer instead of leaving the screen.
 *
 * Each open layer pushes a history entry. A layer closed any other way leaves its entry behind, as
 * popping is asynchronous and would undo a navigation right after it. The next layer reuses that
 * entry, and going back skips it.
 */
class LayerHistory {
  private layers: readonly (() => void)[] = [];
  private position: HistoryPosition = positionOf(history.state);

  constructor() {
    // Registered before the router's listener, so that it can hide layer steps from the router.
    window.addEventListener("popstate", this.onPopState);
  }

  /** Registers an open layer; returns the function that unregisters it. */
  enter(close: () => void): () => void {
    this.layers = [...this.layers, close];
    this.pushMissingEntries();
    return () => {
      this.layers = this.layers.filter((layer) => layer !== close);
    };
  }

  private pushMissingEntries(): void {
    this.position = positionOf(history.state);
    while (this.position.depth < this.layers.length) {
      const depth = this.position.depth + 1;
      history.pushState({ ...history.state, layers: depth }, "");
      this.position = positionOf(history.state);
    }
  }

  private readonly onPopState = (event: PopStateEvent): void => {
    const from = this.position;
    const to = positionOf(event.state);
    const withinScreen = from.screen === to.screen && from.depth !== to.depth;
    this.position = to;
    if (!withinScreen && to.depth === 0) return; // an ordinary navigation

    event.stopImmediatePropagation();
    if (!withinScreen) {
      // Arrived on a closed layer's leftover entry: go on to the screen's own entry.
      this.position = UNKNOWN_POSITION;
      history.go(-to.depth);
    } else if (to.depth < from.depth) {
      this.stepBack(to.depth);
    }
  };

  private stepBack(depth: number): void {
    const topmost = this.layers.at(-1);
    if (topmost === undefined) {
      history.go(-depth - 1);
    } else {
      topmost();
      setTimeout(() => this.pushMissingEntries()); // its owner may have kept it open
    }
  }
}

const UNKNOWN_POSITION: HistoryPosition = { screen: null, depth: 0 };

function positionOf(state: { id?: unknown; layers?: number } | null): HistoryPosition {
  return { screen: state?.id, depth: state?.layers ?? 0 };
}

/** A singleton like the page's history, created before the router starts. */
export const layerHistory = new LayerHistory();
