/** Where the browser stands: the entry's screen, and how many layers lie over it. */
interface Place {
  readonly screen: unknown;
  readonly depth: number;
}

/**
 * Lets the browser's back button close the topmost layer instead of leaving the screen.
 *
 * Every open layer stands on a history entry of its own. A layer that is closed otherwise leaves its
 * entry behind: taking it back is asynchronous and would undo a navigation that follows at once. The
 * next layer uses it again, and going back passes over it.
 */
class LayerHistory {
  private layers: readonly (() => void)[] = [];
  private place: Place = placeOf(history.state);

  constructor() {
    // The router must not hear of steps between layers: a window calls its first listener first.
    window.addEventListener("popstate", this.onPopState);
  }

  /** Called when a layer opens; gives back what to call when it is gone. */
  enter(close: () => void): () => void {
    this.layers = [...this.layers, close];
    this.standOnOwnEntry();
    return () => {
      this.layers = this.layers.filter((layer) => layer !== close);
    };
  }

  private standOnOwnEntry(): void {
    this.place = placeOf(history.state);
    while (this.place.depth < this.layers.length) {
      const depth = this.place.depth + 1;
      history.pushState({ ...history.state, layers: depth }, "");
      this.place = placeOf(history.state);
    }
  }

  private readonly onPopState = (event: PopStateEvent): void => {
    const from = this.place;
    const to = placeOf(event.state);
    const withinScreen = from.screen === to.screen && from.depth !== to.depth;
    this.place = to;
    if (!withinScreen && to.depth === 0) return; // the router's own step

    event.stopImmediatePropagation();
    if (!withinScreen) {
      // Back on a screen by an entry that a closed layer left: the router knows the screen's own.
      this.place = ELSEWHERE;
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
      setTimeout(() => this.standOnOwnEntry()); // its owner may have kept it open
    }
  }
}

const ELSEWHERE: Place = { screen: null, depth: 0 };

function placeOf(state: { id?: unknown; layers?: number } | null): Place {
  return { screen: state?.id, depth: state?.layers ?? 0 };
}

/** A page has one history, and so it has one of these, made before the router starts. */
export const layerHistory = new LayerHistory();
