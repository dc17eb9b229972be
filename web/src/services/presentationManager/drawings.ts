import { isRecord } from '../../infrastructure/data';
import { guard } from '../../infrastructure/operation';
import type { CPresentationManager } from '.';

/** A member's drawing, in the form that his client gives it. */
export type Drawing = Record<string, unknown>;

interface Page {
  readonly callId: string;
  readonly docId: string;
  readonly page: number;
}

/** Tells the host what is drawn on the page that is shown, or that the page has been cleared. */
export function tellDrawings(
  manager: CPresentationManager,
  page: Page,
  action: string,
  drawn: readonly unknown[],
): void {
  if (action === 'clear') manager.announce('onPresentationMgr_annotationsCleared', [page]);
  if (action !== 'add' && action !== 'get') return;
  // A drawing that can't be read is logged, and doesn't keep the others from being told.
  const tell = guard(manager, 'onAnnotationUpdate', (drawing: unknown) => tellDrawing(manager, page, drawing));
  // In front of each drawing stands its length.
  for (const drawing of drawn.filter((_, index) => index % 2)) tell(drawing);
}

function tellDrawing(manager: CPresentationManager, { callId, docId, page: pageNumber }: Page, given: unknown): void {
  if (!isRecord(given)) throw new Error(`${JSON.stringify(given)} is no drawing`);
  const draw = { ...given, width: given['width'] || 1, ...colourOf(given['color']) } as Drawing;
  const { op, type, transform, def } = draw;
  const tell = (change: 'Added' | 'Removed' | 'Updated') =>
    manager.announce(`onPresentationMgr_annotation${change}`, [{ callId, docId, pageNumber, draw }]);
  const isLine = Array.isArray(def) && def.length > 1;
  if (op === 'modify') {
    if (Array.isArray(transform))
      draw['transform'] = transform.map((entry, at) => (at === 1 || at === 2 ? turned(entry) : entry));
    tell('Updated');
  } else if (type === 'init') manager.announce('onPresentationMgr_annotationInit', [draw]);
  else if (type === 'erase') tell('Removed');
  else if (type === 'shape' && isLine) {
    draw['def'] = def.map(turned);
    tell('Added');
  } else if (type === 'circle' || (type === 'pen' && isLine)) tell('Added');
}

/** Exchanges a point's coordinates: shapes and moves name the second one first. */
function turned(point: unknown): unknown {
  if (!Array.isArray(point)) return point;
  const [first, second, ...rest] = point;
  return point.length ? [second, first, ...rest] : point;
}

/** Parts a colour's six digits from the opacity in percent that may follow them. */
function colourOf(color: unknown): { color: string; opacity: number } {
  const digits = String(color ?? '')
    .toUpperCase()
    .replace(/^#/, '');
  const opacity = digits.slice(6);
  return { color: `#${digits.slice(0, 6)}`, opacity: opacity ? Number(opacity) / 100 : 1 };
}
