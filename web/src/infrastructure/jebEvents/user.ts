/*
 * Small readers are combined into tables that turn pushed XML elements into event arguments: text
 * and flag take one field, record gathers fields in an object, within steps into a child element
 * and list repeats a reader. Entries under asNamed give just a reader, while the others return the
 * event name and its arguments themselves. The tables keep no state between events.
 */
import { asWritten, record, textOf, list as unprefixedList, type XmlReader } from '../formats/xmlReader';
import { logger } from '../logging';
import { readPushedAccount } from '../ZUK/account';
import type { JebEvents } from './events';
import { announces, asNamed, type Family } from './family';

/* What the web services push of the user's account, devices, counters, voice messages and contact lists. */

const { find, flag, list, text, within } = asWritten;

/**
 * The comparison with true makes the second argument false when there are no services, too.
 */
export const framework: Family = {
  onFrameworkAccountInfoChanged: (event, services) => [
    [
      'jebEvents_onFrameworkAccountInfoChanged',
      { USER_INFOS: readPushedAccount(event, services?.isPyxUser() === true) },
    ],
  ],
};

/**
 * With results for devices 1 and 2, the event below passes on that of 2; with none, an empty
 * object.
 */
const readResults = list('deviceResult', record({ deviceId: text('deviceId'), result: text('result') }));

export const telephony = asNamed({
  onDeviceStateModified: record({ loginName: text('loginName'), deviceId: text('deviceId'), state: text('state') }),
  onDeviceEthernetConfigResult: record({
    loginName: text('loginName'),
    // The server may tell several results. The last one counts.
    deviceEthernetConfigResult: (event) => readResults(event).at(-1) ?? {},
  }),
});

export const eventSummary: Family = {
  onEventSummaryUpdated(event) {
    const summary = find('eventSummary', event);
    // A counter that is missing or isn't a number becomes -1, which keeps it apart from a real 0:
    // "3" gives 3, "" gives -1.
    const count = (name: string) => {
      const number = Number.parseInt(text(name)(summary), 10);
      return Number.isNaN(number) ? -1 : number;
    };
    // The four counters and two flags are passed by position, so their order is part of the event.
    return [
      [
        'onEventSummaryUpdated',
        count('missedCallsNb'),
        count('voiceMessagesNb'),
        count('callBackRequestsNb'),
        count('faxNb'),
        flag('eventWaiting')(summary),
        flag('forResynchronization')(summary),
      ],
    ];
  },
};

/**
 * Spread into the readers of added, updated and deleted messages, so that all three name the
 * mailbox in the same way.
 */
const mailbox = { loginName: text('loginName'), mailboxId: text('mailboxId') };
const readMessage = record({
  messageInfo: record({
    ...mailbox,
    message: within(
      'message',
      record({
        msgId: text('msgId'),
        type: text('type'),
        length: text('length'),
        from: text('from'),
        date: text('date'),
        priority: text('priority'),
        unRead: flag('unRead'),
        callable: flag('callable'),
        forwardable: flag('forwardable'),
        replyAllowed: flag('replyAllowed'),
      }),
    ),
  }),
});

/** Voice messages. */
export const messaging: Family = {
  onMessageAddedRequest: announcesMessage('jebEvents_onMessageAdded', readMessage),
  onMessageUpdatedRequest: announcesMessage('jebEvents_onMessageUpdated', readMessage),
  onMessageDeletedRequest: announcesMessage(
    'jebEvents_onMessageDeleted',
    record({ messageInfo: record({ ...mailbox, messageId: text('messageId') }) }),
  ),
};

/**
 * K ties the reader to the event: it must give what JebEvents declares as the first argument of
 * that name. The change is logged before it is passed on.
 */
function announcesMessage<K extends `jebEvents_onMessage${string}` & keyof JebEvents>(
  event: K,
  read: XmlReader<JebEvents[K][0]>,
) {
  return announces(event, (element) => {
    const change = read(element);
    logger.debug(logger.Category.jebEvents, `${event} message : ${logger.stringifyJSON(change.messageInfo)}`);
    return change;
  });
}

/**
 * This list comes straight from the XML reader and not from asWritten as the others do, hence its
 * own name in the import.
 */
const readNumbers = within('contactList', within('contact', unprefixedList('phoneNumber', textOf)));
const readContactList = record({
  loginName: text('loginName'),
  contactListName: within('contactList', text('name')),
  // Empty numbers are dropped: "12", "" and "34" leave "12" and "34".
  phoneNumbers: (event) => readNumbers(event).filter(Boolean),
});

/**
 * A removal carries the list's name in a field of its own, where the other two hold it inside the
 * contactList element.
 */
export const contactList = asNamed({
  onContactListCreated: readContactList,
  onContactListModified: readContactList,
  onContactListRemoved: record({ loginName: text('loginName'), contactListName: text('contactListName') }),
});
