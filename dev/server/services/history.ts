import { has, list, text, textOf } from '../../../web/src/infrastructure/xmlReader';
import { el } from '../../../web/src/infrastructure/xmlWriter';
import type { RestQuestion, WebServices } from '../webServices';

export interface HistoryCall {
  readonly id: string;
  readonly date: string;
  readonly outgoing?: boolean;
  readonly answered?: boolean;
  readonly acknowledged?: boolean;
}

/** The calls of "al" with "bo", the latest first, as the older service and as the unified history tell of them. */
export function serveHistory(services: WebServices, calls: HistoryCall[]): void {
  const held = calls.map((call) => ({ ...call }));
  const drop = (dropped: (call: HistoryCall) => boolean) => {
    for (const call of held.filter(dropped)) held.splice(held.indexOf(call), 1);
  };
  const isMissed = ({ outgoing, answered }: HistoryCall) => !outgoing && !answered;

  services.soap('ZukCommunicationLog', 'getCallRecordsByFilter', ({ body }) => {
    const start = Number(text('index')(body));
    const since = text('afterDate')(body);
    return held
      .filter((call) => call.date >= since && (!has('unanswered')(body) || isMissed(call)))
      .slice(start, start + Number(text('nbItems')(body)))
      .map(({ id, date, outgoing, answered, acknowledged }) =>
        el('record', [
          el('recordId', id),
          el('beginDate', date),
          el('outgoing', String(!!outgoing)),
          el('answered', String(!!answered)),
          el('acknowledged', String(!!acknowledged)),
          el('remoteParty', { loginName: 'bo', phoneNumber: '5001', userType: 'USER' }),
        ]),
      );
  });
  services.soap('ZukCommunicationLog', 'acknowledgeCallRecords', ({ body }) => {
    const ids = list('recordId', textOf)(body);
    for (const call of held) if (ids.includes(call.id)) call.acknowledged = true;
    return {};
  });
  services.soap('ZukCommunicationLog', 'deleteCallRecords', ({ body }) => {
    drop(({ id }) => id === text('recordId')(body));
    return {};
  });
  services.soap('ZukCommunicationLog', 'findAndDeleteCallRecords', ({ body }) => {
    drop((call) => !has('unanswered')(body) || isMissed(call));
    return {};
  });

  services.rest('GET', '/1.0/comlog', ({ request }: RestQuestion) => {
    const query = new URLSearchParams(request.query);
    const since = query.get('afterDate') ?? '';
    const found = held.filter(
      (call) => call.date >= since && (!query.has('unacknowledged') || (isMissed(call) && !call.acknowledged)),
    );
    return {
      comHistoryRecords: found.slice(0, Number(query.get('limit') ?? found.length)).map((call) => ({
        recordId: Number(call.id),
        medias: ['AUDIO'],
        beginDate: call.date,
        acknowledged: !!call.acknowledged,
        participants: [
          {
            identity: { id: { loginName: 'al' } },
            role: call.outgoing ? 'CALLER' : 'CALLEE',
            answered: !!call.answered,
          },
          { identity: { id: { loginName: 'bo', phoneNumber: '5001' }, type: { main: 'USER' } }, anonymous: false },
        ],
      })),
    };
  });
  services.rest('DELETE', '/1.0/comlog', ({ request }: RestQuestion) => {
    const ids = new URLSearchParams(request.query).get('recordIdList');
    drop(({ id }) => !ids || ids.split(',').includes(id));
    return undefined;
  });
}
