export interface Tagged<Tag extends string> extends Error {
  readonly _tag: Tag;
  toJSON(): Record<string, unknown>;
}

export interface TaggedErrorClass<Tag extends string> {
  new <Fields extends object>(fields: Fields): Tagged<Tag> & Readonly<Fields>;
  /** False for an error of another class with the same tag. */
  is(value: unknown): value is Tagged<Tag>;
}

/** Makes an error class whose instances carry the tag and the fields that they are built from. */
export function TaggedError<const Tag extends string>(tag: Tag): TaggedErrorClass<Tag> {
  class WithTag extends Error {
    constructor({ message, ...fields }: { readonly message?: string }) {
      super(message);
      Object.assign(this, { _tag: tag, name: tag }, fields);
    }

    static is(value: unknown): boolean {
      return value instanceof WithTag;
    }

    toJSON(): Record<string, unknown> {
      const fields = Object.entries(this).filter(([key]) => key !== "_tag");
      return { _tag: tag, message: this.message, ...Object.fromEntries(fields) };
    }
  }
  // No class declaration can say that an instance has the fields of its constructor's argument.
  return WithTag as unknown as TaggedErrorClass<Tag>;
}

export function matchError<Failure extends Tagged<string>, Outcome>(
  error: Failure,
  handlers: Readonly<Record<string, (error: Failure) => Outcome>>,
): Outcome {
  const handler = Object.hasOwn(handlers, error._tag) ? handlers[error._tag] : undefined;
  if (!handler) throw new Error(`No handler for error tag ${error._tag}`, { cause: error });
  return handler(error);
}
