const LONGEST_WAIT_MS = 2000;

export interface PersistenceSchedule {
  schedule(): void;
  cancel(): void;
}

/** Fires once the changes pause for the delay, and at the latest two seconds after the first. */
export function createPersistenceSchedule(fire: () => void, delay = 500): PersistenceSchedule {
  let pause: ReturnType<typeof setTimeout> | undefined;
  let longestWait: ReturnType<typeof setTimeout> | undefined;

  const cancel = () => {
    clearTimeout(pause);
    clearTimeout(longestWait);
    longestWait = undefined;
  };
  const expire = () => {
    cancel();
    fire();
  };
  return {
    schedule() {
      clearTimeout(pause);
      pause = setTimeout(expire, delay);
      longestWait ??= setTimeout(expire, LONGEST_WAIT_MS);
    },
    cancel,
  };
}
