import type { CDirectorySearchManager } from '.';

/** What the host looks for: whoever has this name, or else this address. */
export interface SearchParameters {
  searchCriteria: { name?: string; email?: string };
}

export interface Criteria {
  readonly text: string;
  readonly isName: boolean;
}

/** Ends the running operation where the host doesn't say whom it looks for. */
export function readCriteria(
  manager: CDirectorySearchManager,
  params: Partial<SearchParameters> | undefined,
  requestId: string | undefined,
): Criteria {
  const criteria = params?.searchCriteria;
  if (!criteria) return manager.refuse('SEARCH_MISSING_PARAMETER', 'No search criteria', { requestId });
  const { name, email } = criteria;
  if (name) return { text: name, isName: true };
  if (email) return { text: email, isName: false };
  const comment = `Unknown search criteria ${JSON.stringify(criteria)}`;
  return manager.refuse('SEARCH_UNKNOWN_PARAMETER', comment, { requestId });
}
