type Turns = <Answer>(work: () => Promise<Answer>) => Promise<Answer>;

/** What needs the same thing follows one another: there is one pair of hands, and one account. */
export function createTurns(): Turns {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const turn = last.then(work);
    last = turn.catch(() => {});
    return turn;
  };
}
