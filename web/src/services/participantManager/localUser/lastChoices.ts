/**
 * What the user has chosen last on this phone, by name. What he has already needn't be sent, unless he has chosen something
 * else before, which the server may not have told yet.
 */
export class LastChoices {
  /** Nothing for a choice that has failed: it may have arrived all the same. */
  readonly #choices = new Map<string, string | undefined>();

  /** Gives what he had chosen before, or the same where he hadn't chosen yet. */
  choose(name: string, value: string): string | undefined {
    const before = this.#choices.has(name) ? this.#choices.get(name) : value;
    this.#choices.set(name, value);
    return before;
  }

  /** A choice goes out in another form, or has failed. He may have made a newer one. */
  replace(name: string, value: string, by?: string): void {
    if (this.#choices.get(name) === value) this.#choices.set(name, by);
  }

  clear(): void {
    this.#choices.clear();
  }
}
