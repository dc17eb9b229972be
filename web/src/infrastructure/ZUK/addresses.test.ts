/*
 * Checks which URLs `isOwn` counts as the company's. Each row gives the page's address, the server
 * named at login, the URL and the expected verdict; the gate and one discovered host are the same
 * throughout.
 */
import { expect, test } from 'vitest';
import { startPlatform } from '../../../../dev/testing/platform';
import { Addresses } from './addresses';

test.each([
  ['file:///index.html', 'uc.example.com', 'https://uc.example.com:8443/a', true],
  ['file:///index.html', 'uc.example.com', 'https:\\\\UC.example.com/a', true],
  ['file:///index.html', 'uc.example.com', 'https://gate.example.com/a', true],
  ['file:///index.html', 'uc.example.com', 'https://inside.example.com/a', true],
  ['file:///index.html', 'uc.example.com', 'http://uc.example.com/a', false],
  ['file:///index.html', 'uc.example.com', 'https://uc.example.com.evil.com/a', false],
  ['file:///index.html', 'uc.example.com', 'https://uc.example.com@evil.com/a', false],
  ['file:///index.html', 'uc.example.com', 'https://', false],
  ['http://uc.example.com/app/', 'uc.example.com', '//uc.example.com/a', false],
  ['https://page.example.com/', 'uc.example.com', '/a', false],
  ['https://page.example.com/', undefined, '/a', true],
  ['https://page.example.com/', undefined, 'http://page.example.com/a', false],
  ['https://page.example.com/', undefined, '//evil.com/a', false],
  ['http://page.example.com/', undefined, './a', true],
])('on the page %s, with the server %s, whether %s is the company: %s', (address, server, url, own) => {
  // `isOwn` resolves the URL against the platform's page address, so the platform starts first.
  startPlatform({ address });
  const addresses = new Addresses();
  addresses.startWith(server, { server: 'http://gate.example.com', username: 'al', password: 'pw' });
  addresses.hosts.add('inside.example.com');
  expect(addresses.isOwn(url)).toBe(own);
});
