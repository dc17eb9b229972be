import type { CDirectorySearchManager } from '.';

/** What the host looks for: whoever has this name, or else this address. */
export interface SearchCriteria {
  readonly name?: string;
  readonly email?: string;
}

export interface SearchParameters {
  readonly searchCriteria: SearchCriteria;
}

/** Ends the running operation where the host gives no criteria. */
export function neededCriteria(
  manager: CDirectorySearchManager,
  params: Partial<SearchParameters> | undefined,
  requestId: string | undefined,
): SearchCriteria {
  return params?.searchCriteria ?? manager.refuse('SEARCH_MISSING_PARAMETER', 'No search criteria', { requestId });
}

/** The text to look for. Without one the running operation ends. */
export function neededText(
  manager: CDirectorySearchManager,
  criteria: SearchCriteria,
  requestId: string | undefined,
): string {
  const comment = `Unknown search criteria ${JSON.stringify(criteria)}`;
  return criteria.name || criteria.email || manager.refuse('SEARCH_UNKNOWN_PARAMETER', comment, { requestId });
}
