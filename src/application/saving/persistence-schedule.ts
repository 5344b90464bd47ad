const LONGEST_WAIT_MS = 2000;

export interface PersistenceSchedule {
  schedule(): void;
  cancel(): void;
}

/** A debounce: fires once the changes pause for the delay, and at the latest two seconds after the first. */
export function createPersistenceSchedule(fire: () => void, delay = 500): PersistenceSchedule {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let first = 0;
  let latest = 0;

  const cancel = () => {
    clearTimeout(timer);
    timer = undefined;
  };
  const wake = () => {
    const left = Math.min(latest + delay, first + LONGEST_WAIT_MS) - performance.now();
    timer = left > 0 ? setTimeout(wake, left) : undefined;
    if (left <= 0) fire();
  };
  return {
    schedule() {
      latest = performance.now();
      if (timer !== undefined) return; // it rechecks the time when it fires, so a keystroke need not reset it
      first = latest;
      timer = setTimeout(wake, delay);
    },
    cancel,
  };
}
