/*
 * Checks which scope paths lead to the same flag. Each case renders, under one provider, a
 * component that flips the flag and then one that prints it, so the markup is just "true" or
 * "false".
 */
import type { ReactNode } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import { expect, test } from "vitest";
import {
  ConversationDisclosureProvider,
  ConversationDisclosureScope as Scope,
  useConversationDisclosure,
} from "./disclosure";

/**
 * Flips the flag while rendering, as static markup runs no effects or events. It must come before
 * `Reader`, which is rendered after it and so sees the change.
 */
function Opener() {
  useConversationDisclosure("flag")[1]((open) => !open);
  return null;
}

function Reader() {
  return String(useConversationDisclosure("flag")[0]);
}

/** A name that begins with "/" is an absolute scope. */
function within(path: readonly string[], child: ReactNode): ReactNode {
  // Folding from the right makes the first name the outermost scope.
  return path.reduceRight(
    (inner, id) => (
      <Scope key={id} id={id} absolute={id.startsWith("/")}>
        {inner}
      </Scope>
    ),
    child,
  );
}

// The third case has one id that contains quotes and a comma; it would collide with the first path
// if ids were joined without escaping.
test.each([
  [["m", "process"], ["m", "process"], true],
  [["m", "process"], ["n", "process"], false],
  [["m", "process"], ['m","process'], false],
  [["m", "process", "/card"], ["m", "summary", "/card"], true],
])("a flag set in %j is read in %j: %s", (setIn, readIn, isShared) => {
  const markup = renderToStaticMarkup(
    <ConversationDisclosureProvider>
      {within(setIn, <Opener />)}
      {within(readIn, <Reader />)}
    </ConversationDisclosureProvider>,
  );
  expect(markup).toBe(String(isShared));
});
