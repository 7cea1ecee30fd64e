// probe_fixture.h: a computer's search for devices with WS-Discovery, for tests.
#pragma once

constexpr char wsd_probe[] =
    "<e:Envelope xmlns:e='http://www.w3.org/2003/05/soap-envelope' "
    "xmlns:a='http://schemas.xmlsoap.org/ws/2004/08/addressing'><e:Header>"
    "<a:To>urn:schemas-xmlsoap-org:ws:2005:04:discovery</a:To><a:MessageID>urn:uuid:1</a:MessageID>"
    "</e:Header><e:Body><d:Probe xmlns:d='http://schemas.xmlsoap.org/ws/2005/04/discovery'>"
    "<d:Types xmlns:p='http://schemas.xmlsoap.org/ws/2006/02/devprof'>p:Device</d:Types></d:Probe>"
    "</e:Body></e:Envelope>";
