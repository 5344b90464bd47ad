const LONGEST_WAIT_MS = 2000;

export interface PersistenceSchedule {
  schedule(): void;
  cancel(): void;
}

/** Fires once the changes pause for the delay, and at the latest two seconds after the first. */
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
      if (timer !== undefined) return; // it looks again when it wakes: a letter need not set it anew
      first = latest;
      timer = setTimeout(wake, delay);
    },
    cancel,
  };
}
